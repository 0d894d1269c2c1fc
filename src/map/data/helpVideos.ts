import { publicSettings } from '../../platform/data.ts'

const labels = {
  fieldSplit: 'packages.ui-map-lib.components.Map_side_panel.videos.fieldSplit',
  fieldEdit: 'packages.ui-map-lib.components.Map_side_panel.videos.fieldEdit',
  fieldEdit2: 'packages.ui-map-lib.components.Map_side_panel.videos.fieldEdit2',
}

/** Short videos about the tools for fields; one without an address isn't offered. */
export function helpVideos(): { label: string; url: string }[] {
  return Object.entries(labels).flatMap(([name, label]) => {
    const url = publicSettings.fieldVideos[name as keyof typeof labels]
    return url ? [{ label, url }] : []
  })
}
