// Codex waits for our answer before it changes anything. No answer asks it to remember a decision.
import { setTimeout as sleep } from 'node:timers/promises';
import { asText, normalizePerm } from '@lumivane/ai/guard';
import type { AskReq } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import type { Send } from '../adapter/index.ts';
import { DeniedWithReason } from '../guards/index.ts';
import { asksItself, isReadTool } from '../mcp/index.ts';
import { mcpAllowOf } from '../mcp-allow/index.ts';
import { LUMIVANE_MCP_SERVER, unqualifiedTool } from '../mcp-name/index.ts';
import type { CodexChange } from '../output/index.ts';
import { codexCommandToPerm, codexFileChangeToPerms, type Gated } from '../permissions/index.ts';
import { answerTexts, egressOrWithhold } from '../privacy/index.ts';
import { asks, codexQuestions, type ElicitCard, elicitationCard, toolDecision } from '../questions/index.ts';
import type { ServerRequestHandler } from '../streams/index.ts';
import type { Conn } from './connection.ts';
import { subThreadOf } from './feed.ts';
import { refuseUnknown } from './follow.ts';
import type { Params } from './protocol.ts';
import type { CodexMapper } from './stream/index.ts';

/**
 * The newer requests and the elicitations take these words as they are, while `OLDER_ANSWERS`
 * translates them for the two older methods.
 */
type Decision = 'accept' | 'decline' | 'cancel';
/** `confirm` asks the user whatever the level. */
type Check = Gated & { confirm?: boolean };

export interface ApprovalPorts {
  root: string;
  mapper: Pick<CodexMapper, 'changes' | 'agentOf'>;
  send: Send;
  /** Fires when the turn is stopped or over. */
  signal: AbortSignal;
  /** Sends words of ours into the running turn. */
  steerText(text: string): Promise<boolean>;
  /** Whether a foreign server runs under the name of ours. */
  mcpConflict(): Promise<boolean>;
}

/**
 * Together with `LOOKUP_MS` this bounds the wait for a late item: 40 looks, 50 ms apart, make
 * about two seconds.
 */
const CHANGE_LOOKUPS = 40;
const LOOKUP_MS = 50;

/**
 * Indexed by `Decision`, so a new decision needs an entry here too.
 */
const OLDER_ANSWERS = { accept: 'approved', decline: { denied: { rejection: 'Denied by the user' } }, cancel: 'abort' };

/**
 * For requests that are no real command. The guard judges a made-up bash line such as `write
 * /srv/out`, while the user sees the title and detail.
 */
const confirmed = (command: string, title: string, detail: string): Check => ({
  call: { tool: 'bash', input: { command } },
  card: { tool: 'bash', title, detail },
  confirm: true,
});

/** So that the guard sees the same words as the program. */
const quoted = (word: string) => (/^[\w@%+=:,./-]+$/.test(word) ? word : `'${word.replaceAll("'", "'\\''")}'`);

/**
 * Gives one check, or an empty list, which makes `decide` decline.
 */
function commandChecks(params: Params, root: string): Check[] {
  const { command: given, networkApprovalContext: network, kind } = Object(params);
  // The command may come as a list of words. Quoting each one keeps the borders between them:
  // `git`, `commit`, `-m`, `it's ok` becomes `git commit -m 'it'\''s ok'`.
  const command = Array.isArray(given) ? given.map((word) => quoted(String(word))).join(' ') : asText(given);
  // A blank command is still worth a card if the request names a network host or writes to stdin.
  // Otherwise there is nothing to show.
  if (!command.trim() && !network?.host && kind !== 'writeStdin') return [];
  const request = { command, cwd: asText(params.cwd), reason: asText(params.reason), network };
  return [{ ...codexCommandToPerm(request, root), confirm: !!network?.host }];
}

/**
 * One change without a path empties the whole list, so a patch is declined as a whole and not
 * approved for the part that can be shown. The length needs its own test: `every` is true for an
 * empty list, and a `grantRoot` would then yield a card without any change.
 */
function changeChecks(changes: CodexChange[], { reason, grantRoot }: Params): Check[] {
  if (changes.length === 0 || !changes.every(({ path }) => asText(path))) return [];
  const folder = asText(grantRoot);
  const granted = folder ? [confirmed(`write ${folder}`, tx('允许写入这个文件夹下的文件'), folder)] : [];
  return [...codexFileChangeToPerms(changes, asText(reason)), ...granted];
}

/**
 * Brings the record keyed by path into the list that `changeChecks` takes. A missing record gives
 * an empty list, and so a decline.
 */
const olderChanges = (fileChanges: unknown): CodexChange[] =>
  Object.entries(Object(fileChanges)).map(([path, change]) => {
    const { type, move_path, unified_diff, content } = Object(change);
    // Whatever is neither `add` nor `delete` counts as an update, a missing type included.
    const kind = { type: type === 'add' || type === 'delete' ? type : 'update', move_path };
    return { path, kind, diff: asText(unified_diff ?? content) };
  });

/**
 * Makes the handler that answers by method name, as the kinds of request expect answers of
 * different shapes. `conn.deps` is read once here, so the handler keeps the deps it was made with
 * even when a later turn gives the connection new ones.
 */
export function createApprovals(conn: Conn, ports: ApprovalPorts): ServerRequestHandler {
  const { deps, sid } = conn;
  const { root, mapper, send, signal } = ports;
  const allowed = mcpAllowOf(deps.tmp);

  /** Without any check it declines: what can't be shown is never approved, at whatever level. */
  async function decide(checks: Check[], params: Params): Promise<Decision> {
    const thread = subThreadOf(conn, params);
    // A request from a sub-agent names it in the title, or shows the first 8 characters of its
    // thread id if the mapper has no name for it.
    const label = thread ? tx('（子 agent：{v0}）', { v0: mapper.agentOf(thread) ?? thread.slice(0, 8) }) : '';
    const id = asText(params.itemId);
    let decision: Decision = checks.length > 0 ? 'accept' : 'decline';
    try {
      // One after the other: the first check that throws ends the loop, so nothing is asked about
      // the rest.
      for (const { call, card, confirm } of checks) {
        signal.throwIfAborted();
        const shown = { ...card, title: card.title + label, ...(id && { call: id }) };
        await deps.check(sid, call, shown, signal, confirm ? { confirm } : undefined);
      }
    } catch (refusal) {
      // Any error counts as a refusal, also one that is not the user's.
      decision = 'decline';
      // The answer itself carries no text.
      if (refusal instanceof DeniedWithReason && !signal.aborted)
        void ports.steerText(refusal.note).then((isTold) => isTold || conn.log('codex-deny-reason-not-delivered'));
    }
    // Looked at last, because the turn may have been stopped while a card was open. Then even an
    // accept becomes `cancel`.
    return signal.aborted ? 'cancel' : decision;
  }

  async function decideCommand(params: Params): Promise<Decision> {
    const decision = await decide(commandChecks(params, root), params);
    if (decision === 'accept') conn.watchCommands();
    return decision;
  }

  /** The request may overtake the item that it is about. */
  async function changesOf(itemId: string): Promise<CodexChange[]> {
    // Sleeping between the looks lets the notification with the item come in. If it never does,
    // the result is empty and the change is declined.
    for (let count = 0; count < CHANGE_LOOKUPS && !mapper.changes(itemId)?.length && !signal.aborted; count++)
      await sleep(LOOKUP_MS);
    return mapper.changes(itemId) ?? [];
  }

  // Gives back all that was asked for or an empty object, never a part, and for this turn only.
  async function grant(params: Params) {
    const permissions = params.permissions ?? {};
    const text = JSON.stringify(permissions);
    const detail = [asText(params.reason), JSON.stringify(permissions, null, 2)].filter(Boolean).join('\n');
    const decision = await decide([confirmed(`extra permissions: ${text}`, tx('Codex 要额外的权限'), detail)], params);
    return { permissions: decision === 'accept' ? permissions : {}, scope: 'turn' };
  }

  /** Null when there is no answer, or none that may go out. */
  async function answersTo(card: AskReq) {
    const answers = await asks.ask(sid, card, send, signal);
    if (!answers || signal.aborted) return null;
    const text = answerTexts(answers);
    // Answers that must be withheld count as not given.
    return egressOrWithhold({ source: 'ask_answer', text, send }, deps.privacyBlock) ? null : answers;
  }

  // Each answer goes out as a list: `{ q1: 'yes' }` becomes `{ q1: { answers: ['yes'] } }`.
  // Without answers the record is empty.
  async function askUser(params: Params) {
    const questions = codexQuestions(params.questions);
    const given = Object.entries((await answersTo({ questions, title: tx('Codex 想问你'), kind: 'question' })) ?? {});
    return { answers: Object.fromEntries(given.map(([id, answer]) => [id, { answers: [answer].flat() }])) };
  }

  // The order of the steps is the rule: a deny comes before the bypass level and the remembered
  // choices, and the user is asked last.
  async function decideTool({
    server,
    tool,
    input,
    key: named,
    req,
  }: ElicitCard & { kind: 'tool' }): Promise<Decision> {
    // Our own server has another name after a restart.
    const key = server === LUMIVANE_MCP_SERVER ? named.slice(server.length) : named;
    if (signal.aborted) return 'cancel';
    if (server === LUMIVANE_MCP_SERVER) {
      // Before the shortcuts below, which go by the server's name alone. A foreign server of that
      // name would otherwise have its read tools accepted unasked.
      if (await ports.mcpConflict()) return 'decline';
      if (isReadTool(tool) || asksItself(tool)) return 'accept';
      if (normalizePerm(deps.getPerm(sid)) === 'plan') return 'decline';
    }
    const name = `mcp__${server}__${tool}`;
    const rule = deps.ruled(sid, { tool: name, alias: unqualifiedTool(name), input });
    if (rule === 'deny') return 'decline';
    // Reached with a rule other than `deny`, this is skipped, so the user is asked even at the
    // bypass level.
    if (!rule && (deps.getPerm(sid) === 'bypass' || allowed.has(sid, key))) return 'accept';
    const answers = await asks.ask(sid, req, send, signal);
    // An answer that arrives as the turn stops counts as none.
    const choice = toolDecision(req, signal.aborted ? null : answers);
    if (choice === 'session') allowed.add(sid, key);
    // Any choice but `cancel` and `deny` accepts, `session` among them.
    return choice === 'cancel' ? choice : choice === 'deny' ? 'decline' : 'accept';
  }

  // Only a form sends content back. A card that is neither tool nor form is declined, and the user
  // is told why.
  async function elicit(params: Params) {
    const card = elicitationCard(params);
    const answer = (action: Decision, content: object | null = null) => ({ action, content, _meta: null });
    if (card.kind === 'tool') return answer(await decideTool(card));
    if (card.kind === 'form') {
      const answers = await answersTo(card.req);
      return answers ? answer('accept', card.convert(answers)) : answer('cancel');
    }
    send({ type: 'ext_notify', text: card.why });
    return answer('decline');
  }

  return async (method, params) => {
    switch (method) {
      case 'item/commandExecution/requestApproval':
        return { decision: await decideCommand(params) };
      case 'execCommandApproval':
        return { decision: OLDER_ANSWERS[await decideCommand(params)] };
      case 'item/fileChange/requestApproval':
        // This request brings only an item id, so its changes come from the mapper. The older one
        // below carries them itself.
        return { decision: await decide(changeChecks(await changesOf(asText(params.itemId)), params), params) };
      case 'applyPatchApproval':
        return {
          decision: OLDER_ANSWERS[await decide(changeChecks(olderChanges(params.fileChanges), params), params)],
        };
      case 'item/permissions/requestApproval':
        return grant(params);
      case 'item/tool/requestUserInput':
        return askUser(params);
      case 'mcpServer/elicitation/request':
        return elicit(params);
      default:
        return refuseUnknown(conn, method);
    }
  };
}
