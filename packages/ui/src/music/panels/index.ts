import './panels.css';

export { createDragGhost, dragToLanes } from './lane-drag.ts';
export { MusicPanel, type MusicPanelProps } from './MusicPanel.tsx';
export { PanelResizer, type PanelResizerProps } from './PanelResizer.tsx';
export { toolbarOverflows } from './toolbar-overflow.ts';
