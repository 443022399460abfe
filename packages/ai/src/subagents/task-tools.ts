/*
 * Lets a conversation hand jobs to subagents, and steer or stop those in the background. runTask
 * builds a Task, puts it in the `tasks` map and passes it to start, which gives it an abort
 * controller and lets work run it and send its state to the card. A foreground call waits for the
 * report; a background one returns an id, and the report comes through notify. send and stop find
 * background tasks by that id, and `task.running` tells them whether a run is in progress.
 */
import type { AgentTool } from '@earendil-works/pi-agent-core';
import type { SubEvent } from '@lumivane/core/channels';
import { mt } from '@lumivane/core/i18n';
import { userMessage } from '../messages/index.ts';
import { subsOf, type Task } from './registry.ts';
import { createSubagent, errorText, findAgent, newSubId, type SubOutcome, type TaskCtx } from './subagent.ts';
import { sendDecl, stopDecl, taskDecl } from './task-decls.ts';
import { parallelTool } from './tools.ts';

export interface TaskPorts extends TaskCtx {
  emit(parent: string, event: SubEvent): void;
  /** Wakes the main agent with an automatic message. */
  notify(parent: string, title: string, text: string): void;
}

interface TaskArgs {
  title: string;
  prompt: string;
  type?: string;
  model?: string;
  isolation?: 'worktree';
  background?: boolean;
}

const MAX_TITLE = 80;

/**
 * Being stopped outranks whatever text came back, and text outranks an error, so an outcome with
 * both shows only the text; work has already sent the error to the card.
 */
function reportOf({ text, error, stopped }: SubOutcome): string {
  if (stopped)
    return mt(
      '（子 agent 被叫停了，没有做完；它已经做的改动还在。不要自己重新派它。）',
      '(The subagent was stopped before it finished; what it had changed stays. Do not start it again unasked.)',
    );
  if (text) return text;
  if (error) return mt('子 agent 出错了：', 'The subagent failed: ') + error;
  return mt('（子 agent 没有交回报告）', '(The subagent did not hand back a report)');
}

const noWorktreeNote = () =>
  mt(
    '（这里做不了 git 工作副本，子 agent 直接在工作文件夹里工作。）',
    '(No git working copy can be made here, so the subagent works in the working folder itself.)',
  );

/** The tools by which a conversation hands work to subagents: `task`, `task_send` and `task_stop`. */
export function taskTools(ctx: TaskPorts): AgentTool[] {
  const { tasks, finishedRuns } = subsOf(ctx.sessionId);

  async function work(task: Task, prompt: string, signal: AbortSignal): Promise<string> {
    const { parent, kind, background: bg, title, id, worktree } = task;
    // Should the application be killed, only the card knows where the work is.
    const copy = worktree ? { root: worktree.root, branch: worktree.branch } : undefined;
    ctx.emit(parent, { type: 'state', running: true, kind, bg, copy });
    const outcome = await task.subagent.run(prompt, signal);
    finishedRuns.push(outcome.metrics);
    if (outcome.error) ctx.emit(parent, { type: 'error', message: outcome.error });
    // Without a worktree the whole chain gives undefined. A failing finish becomes the note
    // instead of a rejection, so the report is still delivered.
    const note = await worktree?.finish().then((finished) => finished.note, errorText);
    // On the card too: a subagent that was stopped in the background tells nobody else where its work is.
    if (note) ctx.emit(parent, { type: 'delta', text: `\n\n${note}` });
    const report = note ? `${reportOf(outcome)}\n\n${note}` : reportOf(outcome);

    // Cleared before notify and before the promise settles: send awaits that promise and then
    // looks at `running` again to choose between steering and starting anew.
    task.running = undefined;
    ctx.emit(parent, { type: 'state', running: false, kind, bg, stopped: outcome.stopped });
    if (!bg) tasks.delete(id);
    else if (!signal.aborted) {
      const head = mt(
        `后台子 agent「${title}」（编号 ${id}）做完了，报告：`,
        `Background subagent "${title}" (id ${id}) finished. Report:`,
      );
      ctx.notify(parent, title, `${head}\n\n${report}`);
    }
    return report;
  }

  function start(task: Task, prompt: string, turn?: AbortSignal): Promise<string> {
    const stop = new AbortController();
    const stopWithTurn = () => stop.abort();
    // A signal that is already aborted fires no event, so runTask checks it just before, with no
    // await in between.
    turn?.addEventListener('abort', stopWithTurn);
    // work runs synchronously up to its await on the subagent, so `running` below is set before
    // work can clear it.
    const report = work(task, prompt, stop.signal).finally(() => turn?.removeEventListener('abort', stopWithTurn));
    task.running = { stop, report };
    return report;
  }

  async function runTask(parent: string, args: TaskArgs, signal?: AbortSignal): Promise<string> {
    const def = findAgent(ctx.agents, args.type || undefined);
    if (!args.prompt.trim()) throw new Error(mt('prompt 不能是空的', 'prompt must not be empty'));
    const id = newSubId();
    const title = args.title.replace(/\s+/g, ' ').trim().slice(0, MAX_TITLE) || def.name;
    // For a read-only agent the request is dropped, without the note that is added when a copy
    // cannot be made.
    const wantsWorktree = args.isolation === 'worktree' && !def.readOnly;
    const worktree = wantsWorktree ? await ctx.worktree(id) : null;
    const background = args.background === true;
    let task: Task;
    try {
      const emit = (event: SubEvent) => ctx.emit(parent, event);
      const subagent = await createSubagent(ctx, {
        id,
        label: title,
        def,
        model: args.model,
        worktree,
        background,
        emit,
      });
      signal?.throwIfAborted();
      task = { id, parent, title, kind: def.name, background, subagent, worktree, relayed: new Set() };
    } catch (error) {
      // Covers a failed creation and a turn aborted meanwhile; the task is not in the map yet, so
      // work will never wrap up this copy.
      await worktree?.finish();
      throw error;
    }
    tasks.set(id, task);

    // Only a foreground task is tied to the turn; a background one goes on when the turn is
    // aborted.
    const report = start(task, args.prompt, background ? undefined : signal);
    const answer = background
      ? mt(
          `已在后台开始，编号 ${id}。做完时报告会作为新消息送来：先做别的，或者结束这一轮，不要等待或轮询。`,
          `Started in the background with id ${id}. Its report will arrive as a new message: do something else or end your turn; do not wait or poll.`,
        )
      : await report;
    return wantsWorktree && !worktree ? `${answer}\n\n${noWorktreeNote()}` : answer;
  }

  const inBackground = (id: string) => (tasks.get(id)?.background ? tasks.get(id) : undefined);

  async function send(call: string, { id, message }: { id: string; message: string }): Promise<string> {
    const task = inBackground(id);
    if (!task) throw new Error(mt(`没有编号为 ${id} 的后台子 agent`, `No background subagent with id ${id}`));
    if (!message.trim()) throw new Error(mt('message 不能是空的', 'message must not be empty'));
    // A loop, because another waiting send may have restarted the task first; this message is then
    // steered into the new run.
    while (task.running) {
      if (task.subagent.loop.steer(call, userMessage(message), 'steer'))
        return mt('已转达：它做完手上这一步就会看到。', 'Delivered: it will see this once its current step finishes.');
      // It has given its last reply, and is being wrapped up.
      await task.running.report;
    }
    if (task.worktree)
      throw new Error(
        mt(
          '它的工作副本已经收尾了（没改动的已清掉，有改动的留给你合并），不能再接着做；要继续请用 task 开一个新的子 agent，把要接着做的说清楚。',
          'Its working copy has already been wrapped up (removed if unchanged, otherwise left for you to merge), so it cannot continue; start a new subagent with task and describe what to continue.',
        ),
      );
    // Reuses the same task, and so its card and id. No turn signal is passed, so the new run is
    // not bound to the turn that sent the message.
    void start(task, message);
    return mt(
      '它带着之前的上下文接着做了，做完报告会再送回来。',
      'It is continuing with its earlier context; its report will arrive when it finishes.',
    );
  }

  async function stop(_call: string, { id }: { id: string }): Promise<string> {
    const task = inBackground(id);
    if (!task) throw new Error(mt('没有这个编号的后台子 agent', 'No background subagent with that id'));
    if (!task.running) return mt('它已经做完了。', 'It has already finished.');
    // Only signals the run; `running` stays set until work has wrapped up.
    task.running.stop.abort();
    return mt('已叫停。', 'Stopped.');
  }

  return [parallelTool(taskDecl(ctx.agents), runTask), parallelTool(sendDecl(), send), parallelTool(stopDecl(), stop)];
}
