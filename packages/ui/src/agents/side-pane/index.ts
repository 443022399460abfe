import './side-pane.css';

export { installSidePane } from './install.ts';
export { openMapInPane } from './maps/open-map.ts';
export { openInSidePanel } from './open.ts';
export { PaneButtons } from './PaneButtons.tsx';
export { PaneRow, PaneSection } from './rows.tsx';
export { SidePane } from './SidePane.tsx';
