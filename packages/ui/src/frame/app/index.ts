import './app.css';
import './title-strip.css';

export { App } from './App.tsx';
export type * from './app-state.ts';
export { useAppStore } from './app-store.ts';
export { assetUrl, isWholeAddress, useAssetUrl, writtenAssetUrl } from './asset-url.ts';
export { ownDeviceId } from './device-id.ts';
export { mayDo, useMayApproveShells, useMayDo } from './device-right.ts';
export { cleanErrorText } from './error-text.ts';
export { featureFailed, nameFeaturesWith, registerFeature } from './feature-failures.ts';
export { onFilesChanged, useFilesChanged } from './files-changed.ts';
export { followRow } from './focus-keeper.ts';
export { installUndoKeys, isText, registerGlobalKey, takeKey, toggleInspector, toggleSearch } from './global-keys.ts';
export { type ImageAction, registerImageActions } from './image-menu.tsx';
export { availableModes, type ModeEntry, registerMode, setAppMode, switchMode } from './modes.ts';
export { openSourceByName } from './open-source.ts';
export { holdSets, letClosedSetsGo } from './opening/closed-sets.ts';
export { useKeptSet, useRead } from './opening/first-sets.ts';
export {
  isChangingLibrary,
  keyOnDevice,
  loadLibraryBehind,
  nameOnDevice,
  openedLibrary,
  openLibrary,
  readLibrary,
  useLibraryFolder,
  useLibraryMark,
} from './opening/open-library.ts';
export { painted, readWithOutline, waitsToOpen } from './opening/outline.ts';
export { restoreScreen } from './opening/restore-screen.ts';
export { handlePageRequests, type PageRequest, routePageRequest } from './page-requests.ts';
export { type PhoneStart, registerPhoneStart } from './phone-start.ts';
export { nextNonce } from './place-actions.ts';
export { exporting, fileNameOf, saveBytes } from './save-bytes.ts';
export { editOptimistically } from './saving/optimistic-edit.ts';
export { forgetTypedWords, hasTypedWords, useTypedWords } from './saving/typed-words.ts';
export { UnsavedNotice } from './saving/UnsavedNotice.tsx';
export {
  awaitChange,
  guardsLetGo,
  keepSaving,
  noteGuard,
  noteUnsaved,
  requireSaved,
  requireTypedSaved,
  saveAll,
  type Unsaved,
  useSaveAtRest,
  useSaveOnLeaving,
  useUnsaved,
} from './saving/unsaved.ts';
export { registerMerge } from './saving/unwritten.ts';
export { isPhoneShell, isSendKey } from './send-key.ts';
export { ApproversNote, ApproversOnly } from './settings/ApproversOnly.tsx';
export {
  registerSettingsPage,
  registerSettingsSection,
  type SettingsPageEntry,
  type SettingsRow,
  type SettingsSection,
  setSettingsIndex,
} from './settings/registry.ts';
export { markShell } from './shell-marks.ts';
export { shortUrl } from './short-url.ts';
export { registerStartStep, type StartMoment, type StartStep } from './start-steps.ts';
export { Toast } from './Toast.tsx';
export { useTitleStrip } from './title-strip.ts';
export { runUndo } from './undo/run-undo.ts';
export { refreshUndo, registerUndoScope, type UndoScope } from './undo/scopes.ts';
export { type Icon, loadView, type Place, registerView, useViews, type View } from './views.ts';
export { closeTabOrWindow, openSettings, setTabCloser, toggleImmersive } from './window-actions.ts';
