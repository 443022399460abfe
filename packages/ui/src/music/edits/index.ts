export { commitEdit, commitGuardedEdit, projectTransport } from './commit.ts';
export {
  CommitQueue,
  EDIT_CONFLICT,
  type EditJob,
  type EditRejection,
  type EditRequest,
  type EditTransport,
  narrowIntent,
} from './commit-queue.ts';
export { editErrorText } from './error-text.ts';
export { IssueIndex } from './issue-index.ts';
export { ScriptedTransport } from './scripted-transport.ts';
