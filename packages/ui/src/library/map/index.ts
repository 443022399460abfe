export { StepRunsSlider } from './controls/StepRunsSlider.tsx';
export { StepSlider } from './controls/StepSlider.tsx';
export { type LaidNode, layoutMap, layoutMapBanded } from './layout/layout-map.ts';
export { default as MindMapView } from './MindMapView.tsx';
