const tractor =
  'M7.5 11.5V5h6l1.5 6h5v4.2M18 11V7M12.2 17.5H16M7.5 12a4.5 4.5 0 1 0 0 9a4.5 4.5 0 0 0 0-9ZM18.5 15.5a2.5 2.5 0 1 0 0 5a2.5 2.5 0 0 0 0-5Z'

/** The program's own icons: lines in a box of 24 by 24. */
export const farmIcons: Record<string, string> = {
  'icon-plodiny':
    'M12 21.5V8M12 8c-2.4-1.5-2.4-3.8 0-5.8c2.4 2 2.4 4.3 0 5.8ZM12 13.2c-3.2 0-5-1.6-5-4.7c3.2 0 5 1.6 5 4.7ZM12 13.2c3.2 0 5-1.6 5-4.7c-3.2 0-5 1.6-5 4.7ZM12 18.2c-3.2 0-5-1.6-5-4.7c3.2 0 5 1.6 5 4.7ZM12 18.2c3.2 0 5-1.6 5-4.7c-3.2 0-5 1.6-5 4.7Z',
  'icon-sklady': 'M3.5 20.5V9.5L12 4l8.5 5.5v11ZM8 20.5v-7.5h8v7.5M8 16.8h8',
  'icon-stroje': tractor,
  'icon-nastroje_stroje': tractor,
  'icon-nastroje_pole': 'M2.5 18.5L7.5 5.5h9l5 13ZM9 18.5L10.7 5.5M15 18.5L13.3 5.5',
  'icon-nastroje_jizdy':
    'M5.5 16a2 2 0 1 0 0 4a2 2 0 0 0 0-4ZM18.5 4a2 2 0 1 0 0 4a2 2 0 0 0 0-4ZM7.5 18h8a3 3 0 0 0 0-6h-7a3 3 0 0 1 0-6h8',
  'icon-aktivity': 'M12 21.5V2.5M6.5 2.5v5a3.5 3.5 0 0 0 3.5 3.5h4a3.5 3.5 0 0 0 3.5-3.5v-5',
  'icon-evidence': 'M5 3.5h11a3 3 0 0 1 3 3v14H8a3 3 0 0 1-3-3ZM9 8.5h6M9 12.5h6M9 16.5h3',
  'icon-evidence_produkce-statkovych_hnojiv':
    'M2.5 20.5h19M4.5 20.5c.5-5.5 3.5-8.5 7.5-8.5s7 3 7.5 8.5M9 9c-1.2-1.7 1.2-2.8 0-4.5M14.5 9c-1.2-1.7 1.2-2.8 0-4.5M9 16.5h1M13.5 16.5h1',
  'icon-senzory':
    'M12 21.5v-6M8.5 10.5h7v5h-7ZM3 18.5h5M16 18.5h5M8.8 7.3a4.5 4.5 0 0 1 6.4 0M6 4.3a8.5 8.5 0 0 1 12 0',
}
