export { workflowApprovalText, workflowBundleOf } from './bundle.ts';
export { ultraLine, WORKFLOW_TOOL } from './guide.ts';
export { type JournalLine, parseJournal } from './journal.ts';
export { currentStatus, runningWorkflows, stopWorkflow, stopWorkflows, workflowCount } from './run.ts';
export { workflowTools } from './tools.ts';
