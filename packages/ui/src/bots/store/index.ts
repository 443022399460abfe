export { type BotPatch, connectBots, connectOthers, findLine, loadOlder, viewChat } from './connection.ts';
export { updatePendingCards } from './host-fields.ts';
export {
  askBots,
  askHost,
  botErrorCode,
  botErrorText,
  hostOfChat,
  hostsKnowing,
  tryBots,
  tryEverywhere,
  tryHost,
} from './requests.ts';
export {
  canUseScreens,
  type FrameWish,
  isAwake,
  isHeldHere,
  lastFrame,
  mayHaveScreen,
  newestFrame,
  secretFor,
  sendInput,
  viewScreen,
} from './screens.ts';
export {
  chatsOf,
  chatWaits,
  isWritable,
  newBotChat,
  openBotChat,
  restoreSelection,
  selectBot,
  selectFromList,
  shownChat,
} from './selection.ts';
export { botsState, type ChatView, type HostView, hostOf, LOCAL_HOST, useBotsStore, useHostOfBot } from './store.ts';
export { wholeFile } from './whole-file.ts';
