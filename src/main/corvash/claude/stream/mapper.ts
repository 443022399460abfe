import type { JsonRecord } from '@lumivane/core/formats';
import type { Send } from '../../adapter/index.ts';
import { type ClaudeFail, classifyClaude, claudeLimits, exhaustedOf } from '../../errors/index.ts';
import { clip } from '../../permissions/index.ts';
import { redactOutput } from '../../secrets/index.ts';
import { numberOf, recordOf, recordsOf, textOf } from '../../streams/index.ts';
import { createBackground } from './background.ts';
import {
  claudeCtxUsed,
  claudeSessionLost,
  claudeUsage,
  claudeWindow,
  failureText,
  lostSession,
  outcomeOf,
} from './ending.ts';
import { createTaskReducer, type TaskReducer } from './todos.ts';
import { createToolCards } from './tools.ts';
import { createWords } from './words.ts';

interface MapperOptions {
  tasks?: TaskReducer;
  strictResume?: boolean;
  /** Hears the model that the shell starts with. */
  onModel?(model: string): void;
}

/**
 * `replying` also while the shell has yet to take in an interjection; `held` when the reply is over and background tasks
 * keep the shell alive. From both `held` and `finished` the shell may begin another reply by itself.
 */
type Phase = 'replying' | 'held' | 'finished';

const limitOf = (info: JsonRecord): ClaudeFail['limit'] => ({
  type: textOf(info.rateLimitType),
  resetsAt: numberOf(info.resetsAt),
  rejected: info.status === 'rejected',
});

/** One for each process. It never sends `done`: only the end of the process tells that no further reply will come. */
export function createClaudeMapper(send: Send, { tasks = createTaskReducer(), ...options }: MapperOptions = {}) {
  const words = createWords(send);
  const tools = createToolCards(send, tasks);
  const background = createBackground(send, {
    isAgentCall: (call) => ['Agent', 'Task'].includes(tools.nameOf(call) ?? ''),
    conclude: words.conclude,
  });
  let phase: Phase = 'replying';
  let session = '';
  let model = '';
  /** The position in the session, at which a fork or a rollback resumes. */
  let head = '';
  let contextUsed = 0;
  /** What cards say that end because we stop the shell. */
  let stoppedAs: string | undefined;
  const evidence: Pick<ClaudeFail, 'assistantError' | 'limit' | 'sessionVersion'> = {};

  function announce(name: string): void {
    if (!name || name === model || name === '<synthetic>') return;
    model = name;
    send({ type: 'harness_model', model });
  }

  function init(line: JsonRecord): void {
    phase = 'replying';
    evidence.sessionVersion = textOf(line.claude_code_version) || evidence.sessionVersion;
    options.onModel?.(textOf(line.model));
    announce(textOf(line.model));
    const id = textOf(line.session_id);
    if (!id || id === session) return;
    session = id;
    // After `/clear` nothing of the old session holds.
    [head, contextUsed] = ['', 0];
    send({ type: 'harness_session', shell: 'claude', id });
  }

  function compacted(line: JsonRecord): void {
    const card = { id: `compact-${textOf(line.uuid) || Date.now()}`, name: 'compact_context' };
    send({ type: 'tool_start', ...card, args: {} });
    send({ type: 'tool_end', ...card, isError: false });
    head = '';
    if (session) send({ type: 'harness_head', shell: 'claude', session, head, compact: true });
  }

  /** When one of the user's hooks keeps a message from the model, the result is an empty success. */
  function informed({ prompt_submit_outcome: outcome, content }: JsonRecord): void {
    if (recordOf(outcome).kind === 'blocked_by_hook')
      send({ type: 'error', kind: 'other', message: clip(redactOutput(textOf(content)), 500) });
  }

  function system(line: JsonRecord) {
    const [attempt, max] = [numberOf(line.attempt), numberOf(line.max_retries)];
    switch (line.subtype) {
      case 'init':
        return init(line);
      case 'api_retry':
        return send({ type: 'reconnecting', ...(attempt && { attempt }), ...(max && { max }) });
      case 'compact_boundary':
        return compacted(line);
      case 'informational':
        return informed(line);
      case 'task_started':
        return background.started(line);
      case 'task_notification':
        return background.notified(line, stoppedAs);
      case 'background_tasks_changed':
        return background.listChanged(line);
    }
  }

  function rateLimits(info: JsonRecord): void {
    const limits = claudeLimits(info);
    if (limits.length > 0) send({ type: 'rate_limits', limits });
    // A window that is used up is no refusal by itself: the request may have been paid from another.
    const spent = exhaustedOf(limits);
    const limit = spent ? { type: spent.window, resetsAt: spent.resetsAt, rejected: true } : limitOf(info);
    evidence.limit = info.status === 'rejected' ? limit : undefined;
  }

  function assistant(line: JsonRecord, parent: string): void {
    const message = recordOf(line.message);
    // The shell makes such a message up from a failure, which the result reports.
    const isFailure = !parent && line.is_api_error_message === true;
    if (!parent) {
      contextUsed = claudeCtxUsed(message.usage) || contextUsed;
      // What the shell says in the model's place, as for a command of its own, is no position in its session.
      if (!isFailure && message.model !== '<synthetic>') head = textOf(line.uuid) || head;
      evidence.assistantError = textOf(line.error) || evidence.assistantError;
      const limit = recordOf(recordOf(line.api_error_params).rate_limit_info);
      if (Object.keys(limit).length > 0) evidence.limit = limitOf(limit);
      announce(textOf(message.model));
    }
    for (const block of recordsOf(message.content)) {
      if (block.type === 'tool_use') tools.start(block, parent);
      else if (!isFailure) words.wholeBlock(block, textOf(message.id), parent);
    }
  }

  function toolResults(line: JsonRecord, parent: string): void {
    for (const block of recordsOf(recordOf(line.message).content))
      if (block.type === 'tool_result') tools.end(block, recordOf(line.tool_use_result), parent, stoppedAs);
  }

  function reportFailure(line: JsonRecord) {
    const text = failureText(line);
    if (claudeSessionLost(text)) return lostSession(options.strictResume).forEach(send);
    const [apiStatus, terminalReason] = [numberOf(line.api_error_status), textOf(line.terminal_reason)];
    send({ type: 'error', ...classifyClaude({ ...evidence, text, apiStatus, terminalReason }) });
  }

  function result(line: JsonRecord, pendingInput: boolean): void {
    if (phase === 'finished') return;
    const { interrupted, failed, goesOn } = outcomeOf(line, stoppedAs !== undefined);
    if (pendingInput && !failed) phase = 'replying';
    else phase = goesOn && background.count() > 0 ? 'held' : 'finished';
    if (failed) reportFailure(line);
    const window = claudeWindow(line.modelUsage, model);
    if (contextUsed > 0) send({ type: 'harness_ctx', used: contextUsed, ...(window && { window }) });
    if (!failed && !interrupted && head && session) send({ type: 'harness_head', shell: 'claude', session, head });
    const usage = claudeUsage(line.usage);
    send({ type: 'assistant_end', stopReason: interrupted ? 'aborted' : 'stop', ...(usage && { usage }) });
  }

  return {
    /** `pendingInput`: the shell has been given an interjection that it has not echoed yet. */
    feed(line: JsonRecord, pendingInput = false) {
      const parent = textOf(line.parent_tool_use_id);
      if (line.type !== 'system' || line.subtype === 'init') background.settleMissing(stoppedAs);
      switch (line.type) {
        case 'system':
          return system(line);
        case 'rate_limit_event':
          return rateLimits(recordOf(line.rate_limit_info));
        case 'stream_event':
          return words.streamEvent(recordOf(line.event), parent);
        case 'assistant':
          return assistant(line, parent);
        case 'user':
          return toolResults(line, parent);
        case 'result':
          return result(line, pendingInput);
      }
    },
    /** We are about to stop the shell: that is no error, and the cards that it cuts short say `detail`. */
    expectInterrupt(detail: string): void {
      stoppedAs = detail;
    },
    finishNow(): void {
      phase = 'finished';
    },
    /** Closes every card that is still open, once the process is gone. */
    abandon(detail: string): void {
      background.settleMissing(stoppedAs);
      tools.abandon(stoppedAs ?? detail);
      background.abandon(stoppedAs ?? detail);
    },
    phase: () => phase,
    sessionId: () => session,
    bgCount: background.count,
    isCommandOpen: tools.isCommandOpen,
  };
}
