// One turn: a token for our endpoint, the privacy check, a checkpoint, the shell's work, and a checkpoint again.
import { randomUUID } from 'node:crypto';
import { normalizePerm } from '@lumivane/ai/guard';
import { errorText } from '@lumivane/ai/subagents';
import type {
  CheckpointSummary,
  EgressSource,
  Harness,
  KvEvent,
  ResolvedCaps,
  ShellInfo,
} from '@lumivane/core/channels';
import type { Img, KvDeps, McpAttachment, RunTurn, ShellAdapter, TurnRequest, TurnResult } from '../adapter/index.ts';
import { OPT_KEYS } from '../catalog/index.ts';
import { LUMIVANE_MCP_SERVER } from '../mcp-name/index.ts';
import { type EgressCall, egress, scanAtFiles } from '../privacy/index.ts';
import { isStopped, type Live, untilAbort } from './live.ts';
import type { CoreDeps } from './ports.ts';
import { createToolWork } from './tool-work.ts';

/** After a Stop nobody wants to wait for a snapshot. */
const STOP_CP_MS = 1500;
const ANSWERS: KvEvent['type'][] = ['delta', 'thinking_delta', 'tool_start'];
const SLOW_CHECKPOINT_MS = 3000;

/** A request that is ready for its turns. */
export interface Run {
  deps: CoreDeps;
  live: Live;
  adapter: ShellAdapter;
  info: ShellInfo;
  caps: ResolvedCaps;
  /** What the adapter gets in place of `deps`. */
  ports: KvDeps;
  trust: TurnRequest['trust'];
}

/** A message as the shell gets it. */
export interface Cur {
  /** Empty for the first of a request. */
  id: string;
  text: string;
  /** The words whose mentioned files are scanned. */
  raw: string;
  src: EgressSource;
  images?: Img[];
  operation: RunTurn;
  goal?: TurnRequest['goal'];
  /** The id of the handed-over context that `text` begins with. */
  context?: string;
}

const cfgOf = (harness: Harness): TurnRequest['cfg'] =>
  Object.fromEntries(
    (['model', 'effort', ...OPT_KEYS] as const).flatMap((key) => (harness[key] == null ? [] : [[key, harness[key]]])),
  );

export function revokeToken(live: Live): void {
  const { mcpRevoke } = live;
  live.mcpRevoke = undefined;
  mcpRevoke?.();
}

/** The turn goes on without the endpoint when anything here fails. */
async function attachMcp({ deps, live, adapter, caps }: Run): Promise<McpAttachment | undefined> {
  const { sid } = live.opts;
  if (!caps.mcp || !adapter.mcpAttach || !deps.mcp) return undefined;
  try {
    const limit = normalizePerm(deps.getPerm(sid)) === 'plan' && { writeLimit: 0 };
    const { meta, isResident: recurs } = adapter;
    const issuing = deps.mcp.issue({ sid, cwd: live.root, asked: meta.mcpAsked ?? 'server', ...limit, recurs });
    const issued = await untilAbort(issuing, live.ac.signal);
    if (isStopped(live)) issuing.then((late) => late?.revoke()).catch(() => {});
    if (isStopped(live) || !issued) return undefined;

    live.mcpRevoke = () => issued.revoke();
    const { url, headers, instructions } = issued;
    egress({ source: 'mcp_note', text: instructions, send: live.exit.push });
    const bridge = deps.mcp.bridge?.(issued);
    const server = { name: LUMIVANE_MCP_SERVER, url, headers, instructions, ...(bridge && { bridge }) };
    const attachment = adapter.mcpAttach([server]);
    return Object.keys(attachment).length > 0 ? attachment : undefined;
  } catch (error) {
    revokeToken(live);
    deps.log(sid, 'mcp-attach-failed', errorText(error).slice(0, 120));
    return undefined;
  }
}

/** The hits in a message and in the project's files that it mentions. */
export const scanMessage = (
  { id, text, raw, src }: Pick<Cur, 'id' | 'text' | 'raw' | 'src'>,
  root: string,
  report: Pick<EgressCall, 'send' | 'gate' | 'block' | 'quiet'>,
) => [
  ...egress({ ...report, msg: id, source: src, text }),
  ...egress({ ...report, msg: id, source: 'at_file', hits: scanAtFiles(raw, root) }),
];

/** Whether the message may go to the shell. With a hit it waits here for the user's choice. */
async function passPrivacy({ deps: { privacy }, live }: Run, message: Cur): Promise<boolean> {
  const { opts, exit } = live;
  const gate = privacy && randomUUID();
  const hits = scanMessage(message, opts.root, { send: exit.push, gate, block: privacy?.policy().block });
  if (!privacy || !gate || hits.length === 0) return true;

  const kinds = [...new Set(hits.map(({ rule }) => rule))];
  const summary = { source: message.src, kinds, block: privacy.policy().block };
  const choice = await privacy.gate.hold(opts.sid, gate, live.ac.signal, summary);
  const msg = message.id ? { msg: message.id } : {};
  exit.push({ type: 'privacy_done', gate, choice, ...msg });
  if (choice === 'local') exit.push({ type: 'privacy_route', gate, ...msg });
  return choice === 'send';
}

/** A snapshot that fails never affects the chat. */
function checkpointsOf({ deps: { checkpoints, disk, log }, live }: Run, message: Cur) {
  if (!checkpoints || message.src === 'compact') return undefined;
  const { sid, root } = live.opts;

  const tools = createToolWork(root, disk);

  async function capture(phase: 'begin' | 'end', signal?: AbortSignal): Promise<void> {
    let summary: CheckpointSummary | null | undefined;
    try {
      const capturing =
        phase === 'begin'
          ? checkpoints!.begin(sid, root, signal)
          : checkpoints!.end(sid, root, signal, await tools.work());
      summary = await (signal ? untilAbort(capturing, signal) : capturing);
    } catch {}
    if (summary && !(phase === 'begin' && isStopped(live)))
      live.exit.push({ type: 'checkpoint', ...summary, ...(message.id && { msg: message.id }) });
  }

  async function begin(): Promise<void> {
    const began = Date.now();
    await capture('begin', live.ac.signal);
    const took = Date.now() - began;
    if (took > SLOW_CHECKPOINT_MS) log(sid, 'checkpoint-slow', `${took}ms`);
  }

  let beginning: Promise<void> | undefined;
  return {
    note: tools.note,
    /** The ports, which also note how long each call has waited for its approval. */
    timed: (ports: KvDeps): KvDeps => ({
      ...ports,
      async check(sid, call, card, ...others) {
        const asked = Date.now();
        try {
          await ports.check(sid, call, card, ...others);
        } finally {
          if (card.call) tools.waited(card.call, asked);
        }
      },
    }),
    begin: () => (beginning ??= begin()),
    end: () => capture('end', isStopped(live) ? AbortSignal.timeout(STOP_CP_MS) : undefined),
  };
}

/** Nothing when the message never reached the shell. */
export async function runTurn(run: Run, message: Cur): Promise<TurnResult | undefined> {
  const { deps, live, adapter, caps, info, trust } = run;
  const { sid, root, harness, strictResume, requireKvrChoice } = live.opts;
  const checkpoints = checkpointsOf(run, message);
  let checkpoint: (() => Promise<void>) | undefined;
  live.ctl = {};

  let hasAnswered = false;
  function send(event: KvEvent): void {
    hasAnswered ||= ANSWERS.includes(event.type);
    if (hasAnswered) void checkpoint?.();
    checkpoints?.note(event);
    live.exit.send(event);
  }

  let result: TurnResult;
  try {
    const mcp = message.src === 'compact' ? undefined : await attachMcp(run);
    if (isStopped(live) || !(await passPrivacy(run, message)) || isStopped(live)) return undefined;
    if (message.src === 'prompt' || message.id) live.opts.onPassed?.(message.id);
    checkpoint = checkpoints?.begin;
    if (!adapter.startsEarly) await checkpoint?.();
    else if (!adapter.timesCheckpoint) void checkpoint?.();
    if (isStopped(live)) return undefined;

    const request: TurnRequest = {
      ...{ sid, root, info, trust, strictResume, requireKvrChoice, mcp },
      text: message.text,
      goal: message.goal,
      images: caps.images ? message.images : undefined,
      session: caps.resume ? harness.session : undefined,
      cfg: cfgOf(harness),
      checkpoint,
    };
    result = await message.operation(checkpoints?.timed(run.ports) ?? run.ports, request, live.ctl, send);
  } finally {
    revokeToken(live);
  }

  // A turn that is cut short may or may not have left its message in the session.
  const isSure = hasAnswered || !(result.failed || isStopped(live));
  if (isSure && message.src === 'prompt' && !message.id) live.opts.onDelivered?.();
  if (message.context && (isSure || (await deps.handoff?.holds?.(live.opts, message.context))))
    deps.handoff?.delivered(sid, message.context, harness.session);
  await checkpoint?.();
  await checkpoints?.end();
  if (result.steered) live.exit.closeTools();
  return result;
}
