import { statSync } from 'node:fs';
import { setImmediate } from 'node:timers/promises';
import { type Message, userMessage, withQuestion } from '@lumivane/ai/messages';
import { describeContext } from '@lumivane/ai/plan';
import { forgetSubs } from '@lumivane/ai/subagents';
import { wireSessionId, withoutImages } from '@lumivane/ai/turn';
import { stopWorkflows } from '@lumivane/ai/workflows';
import type { ContextBreakdown, Engine, SessionConfig, TranscriptEntry } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import type { AppWindow } from '@lumivane/runtime';
import { readChatTranscript } from '../../chat-list/index.ts';
import { corvashIfLoaded, loadCorvash } from '../../corvash/index.ts';
import { endDesktop } from '../../desktop/index.ts';
import {
  configs,
  forgetTrust,
  isChosenFolder,
  isVibe,
  judgeMessage,
  noteRestricted,
  permGuard,
  withinDelegation,
} from '../../guard/index.ts';
import { kvrLedger } from '../../hub-ledger/index.ts';
import { resolvedVaultRoot } from '../../library/index.ts';
import { phones } from '../../phone-control/index.ts';
import { allowProjectRoot } from '../../project-files/index.ts';
import { forgetBrowserTrust } from '../browser/index.ts';
import { checkpoints } from '../checkpoints/index.ts';
import { forgetDesktopTrust } from '../desktop/index.ts';
import { isAutoRunning, runAutoTurn, startsAuto, stopAuto } from '../full-auto/index.ts';
import { hubEngine } from '../hub/index.ts';
import { expectWords, forgetWords, isTaken, notTaken, withdrawEarly } from '../interjections/index.ts';
import { forgetMusicHarness, forgetMusicIntro, forgetMusicTurn, newMusicTurn } from '../music/index.ts';
import { withPhone } from '../phone/index.ts';
import { forgetReports } from '../reports/index.ts';
import { builtInEngine, replaceHistory, restoreSavedTranscript } from '../sessions/index.ts';
import { forgetTools } from '../tools/index.ts';
import { type ConversationEngine, type Interjection, type Prompt, type Turn, turnOf } from '../turns/index.ts';

const SLICE_MS = 8;

const engines: Partial<Record<Engine, ConversationEngine>> = { flash: builtInEngine, harness: hubEngine };

async function loadDudor(): Promise<ConversationEngine> {
  engines.pro ??= (await import('../dudor/index.ts')).dudorEngine;
  return engines.pro;
}

/** A request about a conversation waits for this first. */
export async function loadEngineOf(sid: string): Promise<void> {
  if (engineNameOf(sid) === 'pro') await loadDudor();
  else if (engineNameOf(sid) === 'harness') await loadCorvash();
}

/** What else keeps something about a conversation that must go when it is deleted or cleared. */
const resets: ((sid: string) => void)[] = [
  (sid) => stopAuto(sid),
  stopWorkflows,
  (sid) => forgetSubs(wireSessionId(sid)),
  forgetReports,
  forgetTools,
  forgetTrust,
  forgetBrowserTrust,
  forgetDesktopTrust,
  phones.endTrust,
  phones.end,
  endDesktop,
  (sid) => permGuard.forget(sid),
  forgetWords,
  forgetMusicTurn,
  forgetMusicIntro,
  forgetMusicHarness,
];

const engineNameOf = (sid: string): Engine => configs.get(sid)?.engine ?? 'flash';
const engineOf = (sid: string) => engines[engineNameOf(sid)];

/** A chat file may come from a device that has more engines than this one. */
function requireEngine(name: Engine): ConversationEngine {
  const engine = engines[name];
  if (!engine) throw new Error(tx('这里没有 {name} 内核', { name }));
  return engine;
}

/** An outside shell's queue pauses with its turn. */
export const keepsQueue = (sid: string): boolean => engineNameOf(sid) === 'harness';

/** Whether a hub conversation has had this command before. */
export const isResent = (sid: string, cid?: string): boolean =>
  engineNameOf(sid) === 'harness' && !!corvashIfLoaded()?.corvashSeen(sid, cid);

/** `restricted`: it comes from a device that may not approve. */
export function prompt(turn: Turn, request: Prompt, restricted: boolean): Promise<void> {
  const { sid } = turn;
  const { requireSession, resume, auto } = request.options;
  const name = engineNameOf(sid);
  const hub = name === 'harness' ? configs.get(sid)?.harness : undefined;
  if (requireSession && hub?.session !== requireSession) throw new Error(tx('找不到这段会话'));
  const isAuto = startsAuto(sid, request.options);
  if (resume && !isAuto) throw new Error(tx('全自动没有打开，不能接着跑'));
  const { turn: id, shown } = request.options;
  judgeMessage(sid, id, { restricted, auto, text: request.text, shown });
  const { root } = configs.get(sid) ?? {};
  // Phones may go on where a person works at this computer. A phone could name any folder, also in a chat's file.
  if (root && isVibe(sid) && !auto && turn.window.role !== 'phone') kvrLedger().noteProject(resolvedVaultRoot(), root);
  checkpoints.begin(sid, request.options.turn);
  forgetWords(sid);
  newMusicTurn(sid);
  if (!isAuto) {
    const engine = requireEngine(name);
    const run = () => engine.prompt(turn, request);
    // A shell has no phone tools.
    return name === 'harness' ? run() : withPhone(sid, auto === true, () => engine.history(sid), run);
  }
  return runAutoTurn(turn, request, (messages) => {
    if (turnOf(sid) === turn) replaceHistory(sid, [...(engineOf(sid)?.history(sid) ?? []), ...messages]);
  });
}

export async function steer(sid: string, interjection: Interjection, restricted: boolean): Promise<boolean> {
  if (isAutoRunning(sid)) throw new Error(tx('全自动进行时不收消息'));
  const { id, text, auto, typed } = interjection;
  judgeMessage(sid, id, { restricted, auto, into: true, text });
  expectWords(sid, id, auto ? undefined : { text, typed });
  let taken = false;
  try {
    taken = (await engineOf(sid)?.steer(sid, interjection)) ?? false;
  } finally {
    if (!taken) notTaken(sid, id);
  }
  return taken;
}

/** False when the message was used. One that no engine has taken yet needs no more than to be forgotten. */
export function unqueue(sid: string, id: string): boolean {
  const wasEarly = withdrawEarly(id);
  return (engineOf(sid)?.unqueue(sid, id) ?? false) || wasEarly || !isTaken(sid, id);
}

/** A live session takes the new settings up with its next turn; the permission level holds from the next call on. */
export function configure(sid: string, config: SessionConfig): void {
  const needsFolder = isVibe(sid) && config.engine === 'harness';
  if (needsFolder && !statSync(config.root ?? '', { throwIfNoEntry: false })?.isDirectory())
    throw new Error(tx('先选一个项目文件夹'));
  configs.set(sid, withinDelegation(sid, config));
  if (!configs.get(sid)?.auto) stopAuto(sid, 'take');
  if (isVibe(sid) && config.root) allowProjectRoot(config.root);
}

/** Phones may go on in a folder that was opened at this computer, unless only a chat's file names it. */
export async function noteOpened(sid: string): Promise<void> {
  const library = resolvedVaultRoot();
  const { root } = configs.get(sid) ?? {};
  if (root && isVibe(sid) && (await isChosenFolder(root))) kvrLedger().noteProject(library, root);
}

/** Moves the history; the engine itself changes with the page's next configuration. */
export async function switchEngine(sid: string, name: 'flash' | 'pro'): Promise<void> {
  if (engineNameOf(sid) === 'harness') throw new Error(tx('Corvash 的对话不能换内核'));
  const dudorEngine = await loadDudor();
  const [from, to] = name === 'pro' ? [builtInEngine, dudorEngine] : [dudorEngine, builtInEngine];
  const known = from.history(sid) ?? to.history(sid) ?? [];
  const history = (name === 'pro' ? withoutImages(known) : known).filter((message) => message.role !== 'system');
  if (!to.setAside) await to.forget(sid);
  // The old one goes last: a full disk must leave the history where it was.
  await to.seed(sid, history);
  await (from.setAside ?? from.forget)(sid);
}

const entriesOf = (saved: TranscriptEntry[] | Uint8Array): TranscriptEntry[] =>
  Array.isArray(saved) ? saved : JSON.parse(new TextDecoder().decode(saved));

/**
 * A device that may not approve hands over a history, such as one that was rewound there. What the conversation has never
 * held may be made up, as the user's own words.
 */
export async function judgeHistory(
  sid: string,
  saved: TranscriptEntry[] | Uint8Array,
  file: string,
  before = transcript(sid) ?? [],
): Promise<void> {
  const known = [...before, ...(await readChatTranscript(file).catch(() => []))];
  const texts = new Set(withoutImages(known as Message[]).map((entry) => JSON.stringify(entry)));
  const isKnown = (entry: Message) => texts.has(JSON.stringify(entry));
  if (!withoutImages(entriesOf(saved) as Message[]).every(isKnown)) noteRestricted(sid, { history: true });
}

export function load(sid: string, saved: TranscriptEntry[] | Uint8Array, replace = false): void {
  const messages = entriesOf(saved);
  (replace ? replaceHistory : restoreSavedTranscript)(sid, messages);
}

export async function loadFile(sid: string, file: string, replace: boolean): Promise<void> {
  try {
    const saved = await readChatTranscript(file);
    (replace ? replaceHistory : restoreSavedTranscript)(sid, saved);
  } catch (cause) {
    throw new Error(tx('这段对话的文件读不出来，已原样保留：{path}', { path: file }), { cause });
  }
}

export function transcript(sid: string): TranscriptEntry[] | null {
  const history = engineOf(sid)?.history(sid) ?? builtInEngine.history(sid);
  return history ? withoutImages(history) : null;
}

/**
 * The history of this moment in pieces of one JSON list, with the question that is being asked. A long one is encoded in
 * slices, between which the application answers others.
 */
export async function transcriptJson(sid: string): Promise<Uint8Array[] | null> {
  const known = transcript(sid) as Message[] | null;
  // Pi's messages bear no turn's id, but its history ends with the question once it has that.
  const isAsked = engineNameOf(sid) === 'pro' && known?.at(-1)?.role === 'user';
  const { id: turn, text } = turnOf(sid)?.asked ?? {};
  const question = turn !== undefined && !isAsked ? userMessage(text!, [], { turn }) : undefined;
  const history = withQuestion(known, question);
  if (!history) return null;
  // After a crash the model should know what the user has read.
  const open = engineOf(sid)?.openReply?.(sid);
  // More of it may come while the history is being encoded.
  const reply = open && Buffer.from(JSON.stringify(open));
  const pieces: Buffer[] = [];
  let sliceEnd = performance.now() + SLICE_MS;
  // One by one: in a single text, one Chinese character would make all of it twice as wide and slow to encode.
  const comma = () => (pieces.length > 0 ? ',' : '[');
  for (const entry of history) {
    pieces.push(Buffer.from(comma() + JSON.stringify(entry)));
    if (performance.now() < sliceEnd) continue;
    await setImmediate();
    sliceEnd = performance.now() + SLICE_MS;
  }
  if (reply) pieces.push(Buffer.from(comma()), reply);
  return [...pieces, Buffer.from(pieces.length > 0 ? ']' : '[]')];
}

export const context = async (sid: string, window: AppWindow): Promise<ContextBreakdown> =>
  engineOf(sid)?.context(sid, window) ?? describeContext({ messages: [], tools: [], live: false });

/** The configuration and the to-do list stay. */
export async function reset(sid: string): Promise<void> {
  const forgotten = Object.values(engines).map((engine) => engine.forget(sid));
  // An earlier run may have left a session of Pi's.
  if (!engines.pro) forgotten.push(loadDudor().then((engine) => engine.forget(sid)));
  for (const forget of resets) forget(sid);
  await Promise.all(forgotten);
}
