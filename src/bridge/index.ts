export { askForOutline } from './early-outline.ts';
export { makeApi } from './make-api.ts';
