import './panels.css';

export { MusicPanel, type MusicPanelProps } from './MusicPanel.tsx';
export { PanelResizer, type PanelResizerProps } from './PanelResizer.tsx';
export { toolbarOverflows } from './toolbar-overflow.ts';
