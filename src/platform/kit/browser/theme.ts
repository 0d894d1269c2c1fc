import type { ThemeDefinition } from 'vuetify'

// Paper, ink and one green. Read outdoors, so text keeps at least 4.5 : 1 on paper and field outlines 3 : 1.
const farm: ThemeDefinition = {
  dark: false,
  colors: {
    background: '#f5f3ee',
    surface: '#ffffff',
    'surface-light': '#f5f3ee',
    'surface-variant': '#37332c',
    'on-surface-variant': '#ffffff',
    'on-background': '#23201b',
    'on-surface': '#23201b',
    primary: '#41691c',
    'on-primary': '#ffffff',
    secondary: '#5f594d',
    'on-secondary': '#ffffff',
    error: '#b23a22',
    warning: '#945600',
    info: '#2b6085',
    success: '#41691c',
    muted: '#645e52',
    line: '#ddd8cd',
  },
  variables: {
    'border-color': '#4b4436',
    'border-opacity': 0.18,
    'high-emphasis-opacity': 1,
    'medium-emphasis-opacity': 0.76,
    'disabled-opacity': 0.45,
    'hover-opacity': 0.05,
    'focus-opacity': 0.09,
    'activated-opacity': 0.1,
    'selected-opacity': 0.1,
    'theme-kbd': '#ece8df',
    'theme-on-kbd': '#23201b',
  },
}

export const theme = { defaultTheme: 'farm', themes: { farm } }
