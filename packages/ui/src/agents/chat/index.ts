export { chatFolder, chatPath, isChatId, isVibeKey, newChatId, sessionKey, splitKey, VIBE } from './state/keys.ts';
export { withAssistantMessage, withToolCall } from './state/messages.ts';
export { lastTransfer, rewindTarget, turnStart } from './state/positions.ts';
export { autoApply, defaultEngine, defaultPerm, defaultVibeMode } from './state/preferences.ts';
export * from './state/row-status.ts';
export * from './state/store.ts';
export { type ToolKind, toolKindOf } from './state/tool-calls.ts';
export type * from './state/types.ts';
export { applyAgentEvent } from './turns/apply.ts';
export { answerApproval, settleApproval } from './turns/approvals.ts';
export { answerAsk } from './turns/asks.ts';
export { branchTree, switchBranch } from './turns/branches.ts';
export { noteChangedFiles } from './turns/changed-files.ts';
export { sendConfig, sessionConfigOf } from './turns/config.ts';
export { deleteChat } from './turns/delete.ts';
export { chooseEngine, useStormInstall } from './turns/engine.ts';
export { handOverHistory, readHistory } from './turns/history.ts';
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
} from './turns/hooks.ts';
export { branchHubChat, forkSideChat } from './turns/hub-branch.ts';
export { freshHarness, isHubChat, runHubOperation } from './turns/hub-turn.ts';
export { loadChat } from './turns/load.ts';
export { copyChat, newChat, newVibeChat, openChat, restoreVibeChat } from './turns/open.ts';
export { setChatOptions } from './turns/options.ts';
export { returnToComposer, type SendOptions, takeRestored } from './turns/outgoing.ts';
export { answerPlan, hasApprovedPlan, isPlanOpen, type PlanChoice, runPlan } from './turns/plans.ts';
export {
  dropProposalPictures,
  proposalsOf,
  proposalsSettled,
  reviewProposals,
  setProposals,
} from './turns/proposals.ts';
export { promoteQueued, type QueueOptions, unqueueMessage, withdrawQueued } from './turns/queue.ts';
export { rewindChat, truncateChat, whileRewinding } from './turns/rewind.ts';
export { saveChat } from './turns/save.ts';
export { resumeQueue, retryTurn, sendTurn, steerOrQueue, stopTurn } from './turns/send.ts';
export { changeShell, createTransferChat, messagesForNewChat, transferCardMessage } from './turns/transfer.ts';
export { setWidgetState, widgetPrompt } from './turns/widgets.ts';
export { resumeWorkflowRun } from './turns/workflows.ts';
export { enterWorkingCopy, isFolderShared } from './turns/working-copy.ts';
