import './controls.css';

export { ActionSheet } from './ActionSheet.tsx';
export {
  installSelectSheets,
  openSelectSheet,
  type SheetOption,
  type SheetState,
  showActionSheet,
} from './action-sheet.ts';
export { type Choice, Picker, PickerRow, Row, Section, Segments, SwitchRow } from './choices.tsx';
export { copiedPicture, copyText, isCopiedText } from './clipboard.ts';
export { followComposing, saveAfter, wordComposed } from './composing.ts';
export { ConfirmDialog, type ConfirmDialogProps, PromptDialog, type PromptDialogProps } from './dialogs.tsx';
export { ErrorBoundary } from './ErrorBoundary.tsx';
export { firstFocusable, isWholePage, isWindowLeft, mayTakeFocus, useFocusInside } from './focus.ts';
export { type HapticKind, haptic, hapticsInstalled, hapticsOn, installHaptics } from './haptics.ts';
export { IconButton } from './IconButton.tsx';
export { closeTopLayer, hasOpenLayer, isComposing, registerLayer, useLayer } from './layers.ts';
export { type LazyComponent, lazy, loadPatiently, PaneWaiting } from './lazy.tsx';
export { MenuButton } from './MenuButton.tsx';
export { MenuLayer, type MenuLayerProps } from './MenuLayer.tsx';
export { Modal, ModalLayer, type ModalProps } from './Modal.tsx';
export { swallowNextClick, useOutsideClick } from './outside-click.ts';
export { type MenuAction, type MenuItem, PopupMenu, type PopupMenuProps } from './PopupMenu.tsx';
export { keepRoom } from './panel-room.ts';
export { clampMenu, fitPopover, installMenuClamp, installMenuFitting } from './popover-place.ts';
export { QrView } from './QrView.tsx';
export { RangeSlider, type RangeSliderProps } from './RangeSlider.tsx';
export { panelWidth, ResizableEdge } from './ResizableEdge.tsx';
export { swallowSecondClick } from './second-click.ts';
export { speak } from './speak.ts';
