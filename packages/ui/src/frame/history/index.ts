export { type ConversationStore, conversationPlaces } from './conversation-places.ts';
export { installNavHistory } from './install.ts';
export { NavHistory, type Step } from './nav-history.ts';
export { canGo, currentPlace, goHistory, type NavSource, onHistoryChange, registerNavSource } from './sources.ts';
