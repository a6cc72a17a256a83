import { changeProject, type ProjectsSaved } from './projects-file.ts'

/** One or two characters shown as the project's icon; an empty text removes it. */
export function setProjectIcon(path: string, icon: string): ProjectsSaved {
  return setText(path, 'icon', [...icon.trim()].slice(0, 2).join(''))
}

export function setProjectIconSeed(path: string, seed: string): ProjectsSaved {
  return setText(path, 'iconSeed', seed.replace(/[^A-Za-z0-9_-]/g, '').slice(0, 24))
}

function setText(path: string, field: 'icon' | 'iconSeed', text: string): ProjectsSaved {
  return changeProject(path, record => {
    if (text) record[field] = text
    else delete record[field]
  })
}
