/** Both sides of a program of ours that runs in a process of its own. Such a program imports nothing else of the runtime. */

export { connectParent } from './parent.ts';
export { type OwnUtility, startUtility } from './start.ts';
