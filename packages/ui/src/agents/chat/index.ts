export { answerApproval, settleApproval } from './cards/approvals.ts';
export { answerPlan, hasApprovedPlan, isPlanOpen, type PlanChoice, runPlan } from './cards/plans.ts';
export {
  dropProposalPictures,
  proposalsOf,
  proposalsSettled,
  reviewProposals,
  setProposals,
} from './changes/review.ts';
export { applyAgentEvent } from './events/apply.ts';
export { type ToolKind, toolKindOf } from './events/tool-calls.ts';
export { deleteChat } from './files/delete.ts';
export { handOverHistory, readHistory } from './files/history.ts';
export { loadChat } from './files/load.ts';
export { copyChat, newChat, newVibeChat, openChat, restoreVibeChat } from './files/open.ts';
export { saveChat } from './files/save.ts';
export { answerAsk } from './hub/asks.ts';
export { branchHubChat, forkSideChat } from './hub/branch.ts';
export { lastTransfer, rewindTarget, turnStart } from './hub/positions.ts';
export { changeShell, createTransferChat, messagesForNewChat, transferCardMessage } from './hub/transfer.ts';
export { freshHarness, isHubChat, runHubOperation } from './hub/turn.ts';
export { enterWorkingCopy, isFolderShared } from './hub/working-copy.ts';
export {
  onAgentFiles,
  onChatDeleted,
  onChatFile,
  onChatLoaded,
  onChatRewound,
  onLocalRoute,
  onTurnEnd,
  registerConfigContributor,
  registerSendContext,
  setSideChatHost,
} from './model/hooks.ts';
export { chatFolder, chatPath, isChatId, isVibeKey, newChatId, sessionKey, splitKey, VIBE } from './model/keys.ts';
export { withAssistantMessage, withToolCall } from './model/messages.ts';
export * from './model/row-status.ts';
export * from './model/store.ts';
export type * from './model/types.ts';
export { branchTree, switchBranch } from './options/branches.ts';
export { sendConfig, sessionConfigOf } from './options/config.ts';
export { chooseEngine, useStormInstall } from './options/engine.ts';
export { setChatOptions } from './options/options.ts';
export { autoApply, defaultEngine, defaultPerm, defaultVibeMode } from './options/preferences.ts';
export { rewindChat, truncateChat, whileRewinding } from './options/rewind.ts';
export { noteChangedFiles } from './runs/changed-files.ts';
export { setWidgetState, widgetPrompt } from './runs/widgets.ts';
export { resumeWorkflowRun } from './runs/workflows.ts';
export { returnToComposer, type SendOptions, takeRestored } from './sending/outgoing.ts';
export { promoteQueued, type QueueOptions, unqueueMessage, withdrawQueued } from './sending/queue.ts';
export { resumeQueue, retryTurn, sendTurn, steerOrQueue, stopTurn } from './sending/send.ts';
