const SHAPES = {
  folder: 'M3 7a2 2 0 0 1 2-2h4l2 2h8a2 2 0 0 1 2 2v8a2 2 0 0 1-2 2H5a2 2 0 0 1-2-2Z',
  file: 'M14 3H7a2 2 0 0 0-2 2v14a2 2 0 0 0 2 2h10a2 2 0 0 0 2-2V8Zm0 0v5h5',
  above: 'M12 19V5m-7 7 7-7 7 7',
  warning: 'M12 9v4m0 4h.01M10.3 3.9 1.8 18a2 2 0 0 0 1.7 3h17a2 2 0 0 0 1.7-3L13.7 3.9a2 2 0 0 0-3.4 0Z',
  question: 'M2 12a10 10 0 1 0 20 0 10 10 0 0 0-20 0m7.1-3a3 3 0 0 1 5.8 1c0 2-3 3-3 3m.1 4h.01',
  info: 'M2 12a10 10 0 1 0 20 0 10 10 0 0 0-20 0m10 4v-4m0-4h.01',
}

export const Drawing = ({ of }: { of: keyof typeof SHAPES }) => (
  <svg
    class={of}
    viewBox="0 0 24 24"
    fill="none"
    stroke="currentColor"
    stroke-width="1.8"
    stroke-linecap="round"
    stroke-linejoin="round"
    aria-hidden="true"
  >
    <path d={SHAPES[of]} />
  </svg>
)
