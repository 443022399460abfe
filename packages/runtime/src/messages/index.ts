export { answersSettled, handle, listen, wrapHandlers } from './handlers.ts';
export { acceptSocket, type Line, openLine } from './lines.ts';
