export { BgTaskBar, TaskLink } from './BgTaskBar.tsx';
export { ChatMarkdown } from './ChatMarkdown.tsx';
export { ChatThread } from './ChatThread.tsx';
export { CardDetail, CardScroll } from './cards/CardDetail.tsx';
export { CardBox } from './cards/CardFrame.tsx';
export { Dock } from './cards/Dock.tsx';
export { CHAT_SIZES, chatText, smoothStream, useChatLayoutStyle } from './chat-text.ts';
export { compareTexts, countChanges } from './diff/compare.ts';
export { DiffCounts, DiffFileView, DiffHunks } from './diff/DiffView.tsx';
export { type DiffFile, parseUnifiedDiff } from './diff/unified-diff.ts';
export { ExactText, spellOutHidden } from './ExactText.tsx';
export { Caret, Spinner } from './marks.tsx';
export { chatImageUrl, provideBotFiles, releaseChatImage } from './media/chat-images.ts';
export { lockedPage } from './media/locked-page.ts';
export { MiniThumb } from './media/MiniThumb.tsx';
export { PageFrame, PagePreview } from './media/PagePreview.tsx';
export { base64Of, downscalePicture, drawScaled } from './media/pictures.ts';
export { projectFileUrl, readProjectFile, readProjectText } from './media/project-files.ts';
export { ChatFontSizeButtons } from './message/extras.tsx';
export { MessageBody } from './message/MessageBody.tsx';
export { usageDetailLines } from './message/usage.ts';
export { compactNumber, fmtDuration, fmtUsd } from './numbers.ts';
export { openChatFile, openChatMap, openChatUrl, openContextInspector, registerChatOpener } from './open.ts';
export { useBgJobs } from './panel/background-jobs.ts';
export { chatContextUsage, ctxCapOf } from './panel/context-usage.ts';
export { OUTPUT_DRAG_TYPE, type OutputItem, type SourceItem } from './panel/outputs-and-sources.ts';
export {
  chatPanelModel,
  type PanelModel,
  type PanelSource,
  type PanelTask,
  registerPanelSource,
  usePanelModel,
} from './panel/panel-model.ts';
export {
  joinRoot,
  localImagePath,
  mediaKindOf,
  normalizePath,
  pathInProject,
  resolveInRoot,
  shortPath,
} from './paths.ts';
export type { WidgetKeeper } from './place.ts';
export {
  agentBridge,
  ChatPlaceContext,
  focusComposer,
  isPhonePage,
  serveProject,
  useChatPlace,
  useFocusRequest,
  usePlaceOf,
} from './place.ts';
export { scrollToMessage, startScrolling, type ThreadScrolling } from './scrolling.ts';
export { type MessageSlotProps, registerMessageButton, registerMessageExtra, registerToolView } from './slots.ts';
export { useSpokenDock, useSpokenThread } from './spoken.ts';
export { ThreadEnd } from './ThreadEnd.tsx';
export { CommandOutput } from './tools/CommandOutput.tsx';
export { allCalls, chatFileTouches, diffOfCall, messageDigest } from './tools/digest.ts';
export { toolLabel } from './tools/kinds.ts';
export { toolRunningLabel } from './tools/labels.ts';
export { TodoList, todosOf } from './tools/TodoList.tsx';
export { ToolChip } from './tools/ToolChip.tsx';
export type { WorkflowPhase } from './tools/workflow-progress.ts';
export { workflowProgress } from './tools/workflow-progress.ts';
export { Choice, OthersChoice } from './turns/RewindChoices.tsx';
export { TurnDiffBody } from './turns/TurnDiffDialog.tsx';
export { MeanwhileTag, turnFilesText } from './turns/TurnFilesButton.tsx';
export { TurnPicker } from './turns/TurnPicker.tsx';
export { previewOf, transcriptMarkdown } from './turns/transcript.ts';
export { filesOfTurns, turnsFrom } from './turns/turn-files.ts';
export { useAnswer } from './use-answer.ts';
export { useSeconds } from './use-seconds.ts';
