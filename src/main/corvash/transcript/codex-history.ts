// Folds the rows of a rollout into neutral items. Rows and members that it does not know are passed over.
import type { JsonRecord } from '@lumivane/core/formats';
import { emptyDropped, type HistoryItem, type HistoryRead, str } from '../history/index.ts';
import { recordOf } from '../streams/index.ts';
import { type Call, callOf, commandIn, isFailure, messageOf, outputOf } from './codex-items.ts';
import type { Row } from './rows.ts';

/** A script whose text shows no single command, with the commands that ran after it. */
interface Script {
  call: Call;
  index: number;
  ran: { command: string; output: string; failed: boolean }[];
}

const resultOf = (id: string, text: string, failed?: boolean): HistoryItem => ({
  kind: 'result',
  id,
  text,
  ...(failed && { isError: true }),
});
const timed = (item: HistoryItem, at?: number): HistoryItem => (at === undefined ? item : { ...item, at });

function timeOf({ timestamp }: JsonRecord): number | undefined {
  const time = Date.parse(str(timestamp));
  return Number.isNaN(time) ? undefined : time;
}

/**
 * Rows go in through `add` in the order of the conversation, and `finish` comes last. `calls` and
 * `scripts` hold indexes into `items`, so until a compaction or `finish` makes a new list, items
 * may be appended or replaced in place, but not removed or moved.
 */
export function createCodexHistory() {
  const dropped = emptyDropped();
  const facts = { version: '', cwd: '', session: '' };
  let items: HistoryItem[] = [];
  /** The index of each call's result, once it has one. */
  const calls = new Map<string, number | undefined>();
  let scripts: Script[] = [];
  /** Of this turn: those that stand in a call. */
  const knownCommands = new Set<string>();
  /** What Codex's interface showed. It counts only in a file without any message for the model. */
  const shown: HistoryItem[] = [];
  let hasMessages = false;
  let compactions = 0;

  function addCall(call: Call, at?: number): void {
    if (!call.id) return;
    calls.set(call.id, undefined);
    // A script's index is taken before the push below, so it is the place that the call is about
    // to get.
    if (call.shell) knownCommands.add(call.shell.command);
    else if (call.tool === 'exec') scripts.push({ call, index: items.length, ran: [] });
    items.push(timed(call, at));
  }

  function addResult({ call_id, output }: JsonRecord, at?: number): void {
    const [id, { text, failed }] = [str(call_id), outputOf(output)];
    // `push` returns the new length, so one less is the index of the result. The test is `has` and
    // not `get`, because a call still waiting for its result maps to `undefined`.
    if (calls.has(id)) calls.set(id, items.push(timed(resultOf(id, text, failed), at)) - 1);
    else dropped.orphanResults++;
  }

  function addItem(item: JsonRecord, at?: number): void {
    const type = str(item.type);
    const message = type === 'message' && messageOf(item, dropped);
    if (message) {
      // Injected and blank messages do not get here, so a file with nothing else still falls back
      // on what the interface showed.
      hasMessages = true;
      items.push(timed(message, at));
    } else if (type === 'reasoning') dropped.thinking++;
    else if (type === 'agent_message') dropped.sidechain++;
    else if (type === 'compaction' || type === 'compaction_summary') dropped.encryptedSummaries++;
    else if (['function_call', 'custom_tool_call', 'local_shell_call'].includes(type))
      addCall(callOf(item, facts.cwd), at);
    else if (type === 'function_call_output' || type === 'custom_tool_call_output') addResult(item, at);
  }

  function addEvent({ type, message, item }: JsonRecord, row: JsonRecord): void {
    // Collecting stops at the first message for the model. What was gathered before it is left
    // unused by `finish`.
    if (!hasMessages && typeof message === 'string' && (type === 'user_message' || type === 'agent_message'))
      shown.push(timed({ kind: type === 'user_message' ? 'user' : 'assistant', text: message }, timeOf(row)));
    const ran = recordOf(type === 'item_completed' && item);
    const command = ran.type === 'CommandExecution' && commandIn(ran.command);
    // Another call's command must not take the place of a script, which may be a patch.
    if (command && !knownCommands.has(command))
      scripts.at(-1)?.ran.push({ command, output: str(ran.aggregated_output), failed: isFailure(ran.exit_code) });
  }

  /** A script that ran one command becomes that command. One that ran several stays, with all of its output. */
  function settleScripts(): void {
    // A script `run(name)` during which `uname` ran becomes an `exec_command` call of `uname`, and
    // its result takes the output and exit code of the event. Replacing in place keeps the other
    // indexes valid and the old times in force.
    for (const { call, index, ran } of scripts.filter(({ ran }) => ran.length === 1)) {
      const [{ id }, { command, output, failed }] = [call, ran[0]!];
      const shell = { command, ...(facts.cwd && { cwd: facts.cwd }) };
      items[index] = timed({ kind: 'call', id, tool: 'exec_command', shell }, items[index]!.at);
      const result = calls.get(id);
      if (result !== undefined) items[result] = timed(resultOf(id, output, failed), items[result]!.at);
    }
    scripts = [];
    knownCommands.clear();
  }

  function compact({ message, replacement_history: kept }: JsonRecord, at?: number): void {
    compactions++;
    // This has to come before the list is replaced, since the open scripts point into the old one.
    settleScripts();
    dropped.compacted += items.length;
    // A result that comes later for a call from before the compaction thus counts as an orphan,
    // unless the kept history brings that call again.
    calls.clear();
    items = /\S/.test(str(message)) ? [timed({ kind: 'user', text: str(message), tag: 'summary' }, at)] : [];
    // Kept items take the time of the compaction's row. They pass through the same filter as
    // others, so injected texts among them are counted and left out.
    for (const item of Array.isArray(kept) ? kept : []) addItem(recordOf(item), at);
  }

  return {
    add({ j, type }: Row): void {
      const payload = recordOf(j?.payload);
      if (!j) dropped.unknownRows++;
      else if (type === 'response_item') addItem(payload, timeOf(j));
      else if (type === 'event_msg') addEvent(payload, j);
      else if (type === 'compacted') compact(payload, timeOf(j));
      else if (type === 'turn_context') {
        facts.cwd = str(payload.cwd) || facts.cwd;
        settleScripts();
      } else if (type === 'session_meta') {
        // The first value stays. A fork's own first row is added before the rows of its base, so
        // the fork's id and version win where it gives them. The folder differs: a later
        // `turn_context` replaces it.
        facts.version ||= str(payload.cli_version);
        facts.session ||= str(payload.id);
        facts.cwd ||= str(payload.cwd);
      }
    },

    finish(): HistoryRead {
      settleScripts();
      if (!hasMessages && shown.length > 0) {
        const tools = items.filter(({ kind }) => kind === 'call' || kind === 'result');
        // An item without a time sorts as 0, to the front. The sort is stable, so at equal times
        // shown messages stand before calls and results.
        items = [...shown, ...tools].sort((a, b) => (a.at ?? 0) - (b.at ?? 0));
      }
      const meta = {
        ...Object.fromEntries(Object.entries(facts).filter(([, value]) => value)),
        ...(compactions > 0 && { compactedSession: true as const, compactions }),
        turns: items.filter((item) => item.kind === 'user' && item.tag !== 'summary').length,
      };
      return { items, dropped, meta };
    },
  };
}
