export { addLiveText, isActiveRun, isOpenCard, reduceChatEvents, reduceSubEvent, runMessage } from './messages.ts';
export { closingPatch, isChatLine, isFinalRun, normalizeChatRecord, rebuildChatState } from './stored.ts';
