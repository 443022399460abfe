import './panels.css';

export { createDragGhost, dragToLanes } from './lane-drag.ts';
export { MusicPanel } from './MusicPanel.tsx';
export { PanelResizer } from './PanelResizer.tsx';
export { toolbarOverflows } from './toolbar-overflow.ts';
