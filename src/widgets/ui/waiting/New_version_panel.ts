import type { FunctionalComponent } from 'vue'

/** Pages name it beside the connection's panel; a new version comes with the next visit and needs no word of its own. */
const New_version_panel: FunctionalComponent<{ top?: boolean }> = () => null
New_version_panel.props = ['top']
export default New_version_panel
