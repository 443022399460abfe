export { withFirstOutline } from './first-outline.ts';
export { makeApi } from './make-api.ts';
