export { recordFromLines } from './lost-record.ts';
export { addLiveText, isActiveRun, isOpenCard, reduceChatEvents, reduceSubEvent, runMessage } from './messages.ts';
export {
  headOf,
  isChatLine,
  isFinalRun,
  isOpenRun,
  normalizeChatRecord,
  openCards,
  rebuildChatState,
} from './stored.ts';
