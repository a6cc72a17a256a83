import { ColoursInPicture } from '../parts/captures/colours-in-picture.tsx'
import { SavePicture } from '../parts/captures/save-picture.tsx'
import { TakenBefore } from '../parts/captures/taken-before.tsx'
import { Empty } from '../parts/nothing-to-list.tsx'
import { Refusal } from '../parts/refusal.tsx'
import { BackButton, Bar } from '../parts/top-bar.tsx'
import { copyCaptures, keepWithinLimit, taken, takePicture } from '../state/screen-picture.ts'

/** A picture of the screen, which can become a file of a project. */
export function ScreenPicture() {
  const picture = taken.value
  return (
    <>
      <Bar>
        <BackButton />
        <h1>{picture ? 'Just taken' : 'Pictures of the screen'}</h1>
        <div class="gap" />
      </Bar>
      <main class="work deep">
        <section class="stage" aria-label="The picture">
          <Refusal of={copyCaptures} />
          <Refusal of={keepWithinLimit} />
          {picture ? (
            <>
              <ColoursInPicture key={picture.time} full={picture.full} blur={picture.blur} />
              {picture.full && <SavePicture key={picture.time} picture={picture.full} time={picture.time} />}
            </>
          ) : (
            <Empty title="Take a picture of the screen, and put it into a project.">
              <Refusal of={takePicture} />
              <div class="row">
                <button type="button" onClick={() => takePicture('part')}>
                  Part of the screen…
                </button>
                <button type="button" onClick={() => takePicture('whole')}>
                  The whole screen
                </button>
              </div>
            </Empty>
          )}
        </section>
      </main>
      <TakenBefore />
    </>
  )
}
