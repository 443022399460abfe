export { ConfirmDialog, type ConfirmDialogProps, PromptDialog, type PromptDialogProps } from './dialogs.tsx';
export { ErrorBoundary } from './ErrorBoundary.tsx';
export { closeTopLayer, hasOpenLayer, isComposing, registerLayer, useLayer } from './layers.ts';
export { Modal, type ModalProps } from './Modal.tsx';
export { RangeSlider, type RangeSliderProps } from './RangeSlider.tsx';
