/** How animals are kept decides what manure they give. Activities store the values, so they are never renumbered. */
export const stallTypes = [
  { value: 1, label: 'Stelivové ustájení, denní odkliz' },
  { value: 2, label: 'Hluboká podestýlka' },
  { value: 3, label: 'Bezstelivové ustájení' },
] as const
