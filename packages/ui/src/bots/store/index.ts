export {
  askBots,
  type BotPatch,
  botErrorCode,
  botErrorText,
  connectBots,
  loadOlder,
  tryBots,
  updatePendingCards,
  viewChat,
} from './connection.ts';
export {
  canUseScreens,
  type FrameWish,
  isAwake,
  isHeldHere,
  lastFrame,
  mayHaveScreen,
  newestFrame,
  sendInput,
  viewScreen,
} from './screens.ts';
export { chatsOf, newBotChat, openBotChat, restoreSelection, selectBot, shownChat } from './selection.ts';
export { type BotsFields, botsState, type ChatView, useBotsStore } from './store.ts';
