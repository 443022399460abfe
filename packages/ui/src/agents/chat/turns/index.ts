export {
  answerApproval,
  answerAsk,
  answerPlan,
  type PlanChoice,
  runPlan,
  settleApproval,
  usePhoneAnswers,
} from './cards.ts';
export { type ChatEnd, useChatEnd } from './chat-end.ts';
export { sendConfig, sessionConfigOf } from './config.ts';
export { resumeWorkflowRun } from './delegation.ts';
export { deleteChat } from './delete.ts';
export { endedWork } from './ended-work.ts';
export { readHistory } from './history.ts';
export {
  noteChangedFiles,
  onAgentFiles,
  onChatDeleted,
  onChatFile,
  onChatLoaded,
  onLocalRoute,
  onTurnEnd,
  registerSendContext,
  setSideChatHost,
} from './hooks.ts';
export { runHubOperation } from './hub.ts';
export {
  branchHubChat,
  changeShell,
  createTransferChat,
  enterWorkingCopy,
  forkSideChat,
  isFolderShared,
  messagesForNewChat,
  transferCardMessage,
} from './hub-copies.ts';
export { letChatsGo, useShownChat } from './let-go.ts';
export { loadChat } from './load.ts';
export { copyChat, isUnbegun, newChat, newVibeChat, openChat, restoreVibeChat } from './open.ts';
export { chooseEngine, setChatOptions, useStormInstall } from './options.ts';
export { usePhoneCopies } from './phone-copies.ts';
export { dropProposalPictures, proposalsOf, proposalsSettled, reviewProposals, setProposals } from './proposals.ts';
export { promoteQueued, unqueueMessage, withdrawQueued } from './queue.ts';
export { takeRelayed } from './relayed.ts';
export { branchTree, noteRestoredFiles, rewindChat, switchBranch, truncateChat, whileRewinding } from './rewind.ts';
export { offerRewindUndo, rewindUndos, withdrawRewindUndo } from './rewind-undo.ts';
export { saveChat } from './save.ts';
export { resumeQueue, retryTurn, sendTurn, stopTurn } from './send.ts';
export { returnToComposer, type SendOptions, takeRestored } from './sent.ts';
export { steerOrQueue } from './steer.ts';
export { keepUnsent, returnedText, returnUnsent } from './unsent.ts';
export { isOthers } from './waiting.ts';
export { setWidgetState, widgetPrompt } from './widgets.ts';
export { wireAgentBridge } from './wire.ts';
