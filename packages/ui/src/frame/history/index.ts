export { conversationPlaces } from './conversation-places.ts';
export { installNavHistory } from './install.ts';
export { NavHistory } from './nav-history.ts';
export { canGo, currentPlace, goHistory, type NavSource, registerNavSource } from './sources.ts';
