export { checkError, type EvalCase } from './cases.ts';
export { cancelEval, type EvalPorts, evalRun, useEvalRun } from './run.ts';
