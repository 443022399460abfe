export { CardBody, type CardBodyProps } from './card/CardBody.tsx';
export { StepRunsSlider, type StepRunsSliderProps } from './controls/StepRunsSlider.tsx';
export { StepSlider, type StepSliderProps } from './controls/StepSlider.tsx';
export { type LaidNode, layoutMap, layoutMapBanded, type Size, type SizeOf } from './layout/layout-map.ts';
export { default as MindMapView } from './MindMapView.tsx';
