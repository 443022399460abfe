/*
 * Gives a model the three tools that start, check and stop background workflow runs. Starting
 * settles the run id, loads the earlier journal on a resume and hands both to `startRun`; the
 * model gets back the id, not the outcome. Checking and stopping go by that id, and both end in
 * `status`, which reads the journal and asks for the current state.
 */
import type { AgentTool } from '@earendil-works/pi-agent-core';
import { mt } from '@lumivane/core/i18n';
import type { ScriptBundle } from '../sandbox/index.ts';
import { newSubId, parallelTool } from '../subagents/index.ts';
import { statusDecl, stopDecl, workflowDecl } from './guide.ts';
import type { WorkflowPorts } from './ports.ts';
import { runReport } from './report.ts';
import { currentStatus, runningWorkflows, startRun, stopWorkflow } from './run.ts';

/** As the model writes them. */
interface WorkflowArgs {
  title: string;
  script?: string;
  name?: string;
  args?: unknown;
  resume?: string;
}

const MAX_TITLE = 80;

/**
 * `workflow`, `workflow_status` and `workflow_stop`. The first reads no script itself: the caller lays the result of
 * `workflowBundleOf` over its arguments, so that what runs is what was approved.
 */
export function workflowTools(sid: string, ports: WorkflowPorts): AgentTool[] {
  async function start(parent: string, call: WorkflowArgs & ScriptBundle, signal?: AbortSignal): Promise<string> {
    const { script, saved, args, resume } = call;
    // A resumed run goes on under its own id, whose journal is read next. A missing or empty
    // `resume` gets a new id and no earlier entries.
    const run = resume || `wf-${newSubId()}`;
    const earlier = (resume && (await ports.journal(run).read())) || [];
    const title = call.title.replace(/\s+/g, ' ').trim().slice(0, MAX_TITLE) || 'Ruzov Azir';
    // An abort during the journal read must end the call here, before a run exists in the
    // background.
    signal?.throwIfAborted();
    await startRun(ports, { sid, run, parent, title, bundle: { script, saved, args }, earlier });
    const started = mt(
      `已在后台开始，编号 ${run}。结束时报告会作为新消息送来：先做别的，或者结束这一轮，不要等待或轮询。`,
      `Started in the background with id ${run}. Its report will arrive as a new message: do something else or end your turn; do not wait or poll.`,
    );
    if (!ports.readOnly()) return started;
    return `${started}\n${mt('现在是规划模式，所有 agent 都是只读的。', 'Plan mode is on, so all its agents are read-only.')}`;
  }

  async function status(_call: string, { id }: { id: string }): Promise<string> {
    const lines = await ports.journal(id).read();
    const now = await currentStatus(id, async () => lines);
    if (!now) throw new Error(mt(`没有编号为 ${id} 的运行`, `There is no run with id ${id}`));
    const last = lines?.at(-1);
    // The stored report is used only once the run has stopped and its last record is a `finish`
    // with a report. Otherwise one is made from the current state.
    return (now.state !== 'running' && last?.k === 'finish' && last.report) || runReport(now);
  }

  async function stop(call: string, args: { id: string }): Promise<string> {
    // An id that is not running under `sid` is left alone and still gets its status.
    if (runningWorkflows(sid).includes(args.id)) await stopWorkflow(args.id);
    return status(call, args);
  }

  const types = ports.agents.map(({ name }) => name);
  return [
    parallelTool(workflowDecl(types, ports.concurrency, ports.savedNames), start),
    parallelTool(statusDecl(), status),
    parallelTool(stopDecl(), stop),
  ];
}
