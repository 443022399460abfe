export {
  type ArrangeTools,
  type ArrangeView,
  arrangeViewWasSaved,
  EDITOR_AREAS,
  followingLanes,
  giveKeyboard,
  type KeyArea,
  loadArrangeView,
  moveArrangeView,
  saveArrangeView,
  setRowHeight,
  useArrangeTools,
  useArrangeView,
} from './arrange-view.ts';
export { type Arrangement, currentArrangement, type DropTarget, showArrangement } from './arrangement.ts';
export {
  type AudioToolsState,
  type BackendSummary,
  type ModelRole,
  type SeparationEstimate,
  type SeparationForm,
  type SeparationModel,
  type SeparationResult,
  type SeparationTarget,
  type SepDirs,
  type SepRegistry,
  setSeparation,
  useAudioTools,
} from './audio-tools.ts';
export {
  type LaneRef,
  type LaneTool,
  loadAutomationLanes,
  setOpenLanes,
  TAKE_LANE,
  useAutomationLanes,
} from './automation-lanes.ts';
export {
  type DeliverySettings,
  forgetSamples,
  loadDelivery,
  noteTempi,
  type PresetOverrides,
  setDelivery,
  setReleaseMetadata,
  useDeliverView,
} from './deliver-view.ts';
export * from './dimensions.ts';
export {
  FOLDER_TAB,
  isBusRow,
  isFolderTab,
  isTrackRow,
  ownerOfRow,
  visibleTrackRows,
  withFolderTabs,
} from './folder-rows.ts';
export {
  closeMixDialog,
  closeMixerPopover,
  type MixerPopoverRecord,
  openMixDialog,
  openMixerPopover,
  useMixDialog,
  useMixerPopover,
  useMixerView,
} from './mixer-view.ts';
export { SINGERS, showEditor, showPanel, showPanelPage, usePanelPages, usePanels } from './panels.ts';
export {
  fitRollToRange,
  loadRollView,
  moveRollView,
  type PianoRollState,
  rollTimeline,
  rollViewWasSaved,
  saveRollView,
  setRollPrefs,
  usePianoRoll,
  zoomLimits,
} from './piano-roll.ts';
export {
  AAF_RATES,
  type AafForm,
  BIT_DEPTHS,
  closeMusicDialog,
  type DialogRecord,
  type InteropForm,
  type InteropFormat,
  openMusicDialog,
  useProducePanel,
} from './produce-panel.ts';
export { normalizeRecordSettings, type RecordSettings, setRecordSettings, useRecording } from './recording.ts';
export { currentRoll, type Roll, showRoll } from './roll.ts';
export {
  lanesOfRow,
  layoutRows,
  type RowLayout,
  rowAndLaneAt,
  rowHeight,
  rowIndexAt,
  rowTop,
  setRowOrder,
  useRowLayout,
  visibleRows,
} from './row-layout.ts';
export type {
  ReferenceAb,
  SamplerParameters,
  Sampling,
  Slicing,
} from './sample-view.ts';
export {
  type EditorTab,
  loadPanelLayout,
  loadRollPrefs,
  type Panel,
  perProject,
  QUANTIZE_DIVISIONS,
  type Quantize,
  ROLL_SNAPS,
  type RollSnap,
  STRENGTHS,
} from './stored.ts';
export {
  type BlobView,
  forgetVocalEditor,
  type SungBlob,
  useVocalEditor,
  type VoiceConsent,
  type VoiceModel,
} from './vocal-editor.ts';
