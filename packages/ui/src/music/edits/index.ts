export { commitEdit, commitGuardedEdit, projectTransport } from './commit.ts';
export {
  CommitQueue,
  EDIT_CONFLICT,
  type EditIntent,
  type EditJob,
  type EditRejection,
  type EditRequest,
  type EditTransport,
  narrowIntent,
} from './commit-queue.ts';
export { editErrorText } from './error-text.ts';
export { IssueIndex, issuePlace } from './issue-index.ts';
export { ScriptedTransport, type ScriptStep } from './scripted-transport.ts';
