export { recordFromLines } from './lost-record.ts';
export { addLiveText, isActiveRun, isOpenCard, reduceChatEvents, reduceSubEvent, runMessage } from './messages.ts';
export {
  closingPatch,
  headOf,
  isChatLine,
  isFinalRun,
  isOpenRun,
  normalizeChatRecord,
  rebuildChatState,
} from './stored.ts';
