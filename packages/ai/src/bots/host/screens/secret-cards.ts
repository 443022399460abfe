/*
 * Makes the card on which an owner enters a secret for a box on the bot's screen, and later types
 * the answer into that box. The card records the screen, its generation, the tab and the element
 * as they were when the bot made its call. When the answer comes, fillSecretCard checks the card
 * and the client, then hands the runtime a fill callback. That callback compares the screen with
 * the card, types the value, writes an audit record without it and reports to the bot only whether
 * it worked.
 */
import { BOT_MAX, BOT_MS, type BotChatCard, type BotRun, type CardAnswer, LOCAL_DEVICE } from '@lumivane/core/bots';
import type { BotScreen, GatewayCall } from '../../ports/index.ts';
import { secretFillNote } from '../../proposals/index.ts';
import type { HostClient } from '../clients.ts';
import { ownBotOf, type VaultState, writeAudit } from '../engine.ts';
import { followRun } from '../followed-runs.ts';
import { HostError, idOf, type Params, textOf } from '../params.ts';
import { screensOf } from './screens.ts';

type SecretCard = Extract<BotChatCard, { kind: 'secret' }>;

/** A sealed text is longer than what it holds. */
const SEALED = 20_000;

/** The card on which the owner fills in the box that this call would type into. Nothing for any other call. */
export function secretCard(
  { host }: VaultState,
  { tool, args, callId, action }: GatewayCall,
  run: BotRun,
): SecretCard | undefined {
  const screen = screensOf(host)?.get(run.botId);
  // The element comes from what was seen for this call. Without it, or on a screen that can't fill
  // secrets, no card is made.
  const element = tool === 'browser_type' && action.seen?.element;
  if (!screen?.browser.fillSecret || !element) return undefined;
  // The surrounding text and the read result stay off the card, and the address gets a field of
  // its own. The rest is what the fill later expects to find.
  const { url, around: _, read: __, ...el } = element;
  const tab = textOf(args.tab, 100).trim() || screen.state().active;
  return {
    kind: 'secret',
    id: `c${host.ports.newId()}`,
    runId: run.id,
    callId,
    status: 'pending',
    screenId: screen.id,
    gen: screen.gen(),
    ref: Number(args.ref),
    ...(tab && { tab }),
    el,
    url,
    site: URL.parse(url)?.host ?? url,
    ...(el.name && { field: el.name }),
  };
}

/** Puts the value into the card's box, if that is still the same. Whether Enter was pressed, or nothing. */
async function fillOnScreen(
  { host }: VaultState,
  screen: BotScreen | null | undefined,
  card: SecretCard,
  value: string,
  submit: boolean,
): Promise<{ entered: boolean } | undefined> {
  const { clock, log } = host.ports;
  // A new generation, a sleeping screen or a person holding it means that the ref may no longer
  // point at the same box, so nothing is typed.
  const isSame =
    screen?.id === card.screenId &&
    screen.state().status === 'live' &&
    screen.control.holder() === 'bot' &&
    screen.gen() === card.gen;
  if (!isSame || !screen.browser.fillSecret) return undefined;
  const abort = new AbortController();
  // Ends a fill that hangs, since the run's answer waits for it. The finally block cancels the
  // timer when the fill is quicker.
  const cancel = clock.after(BOT_MS.browser, () => abort.abort());
  try {
    const { entered } =
      (await screen.browser.fillSecret(card.ref, value, {
        ...(submit && { submit }),
        ...(card.tab && { tab: card.tab }),
        expect: { ...(card.el as object), url: card.url },
        signal: abort.signal,
      })) ?? {};
    if (submit && entered === false) log('bot-secret-fill', 'filled, enter not pressed');
    // Only an explicit false counts as not pressed: with submit set, a result of {} gives entered
    // true.
    return { entered: submit && entered !== false };
  } catch (error) {
    // The value is masked before the text is cut. The other way round, a cut through the middle of
    // it would leave a piece that no longer matches.
    const text = String(error).replaceAll(value, '***').slice(0, 300);
    log('bot-secret-fill', `${abort.signal.aborted ? 'timeout: ' : ''}${text}`);
    return undefined;
  } finally {
    cancel();
  }
}

/** In the clear only from this computer's own windows. */
async function typedValue(
  { device, unseal }: HostClient,
  { value, sealed }: Params,
  { id, botId }: { id: string; botId: string },
): Promise<string> {
  let text: string | null = null;
  // Exactly one of value and sealed may be given. With both, neither branch applies and the
  // request is invalid.
  if (typeof value === 'string' && sealed === undefined && device === LOCAL_DEVICE) text = value;
  else if (unseal && value === undefined && typeof sealed === 'string' && sealed.length <= SEALED)
    text = await unseal(botId, id, sealed).catch(() => null);
  if (!text || text.length > BOT_MAX.secretValue) throw new HostError('invalid');
  return text;
}

/** Types what the owner has entered on a secret card into its box. Nobody else gets to see it. */
export async function fillSecretCard(library: VaultState, client: HostClient, params: Params): Promise<CardAnswer> {
  const id = idOf(params.cardId);
  const pending = library.cards.get(id);
  if (!pending) return { ok: false, why: 'not-found' };
  const { botId, chatId, card } = pending;
  if (card.kind !== 'secret') throw new HostError('invalid');
  ownBotOf(library, botId);
  const submit = params.submit === true;
  const value = await typedValue(client, params, { id, botId });
  if (card.status === 'human') return { ok: false, why: 'busy' };
  // No await lies between this check and the add below, so two answers at once can't both pass.
  if (card.status !== 'pending' || library.answering.has(id)) return { ok: false, why: 'answered' };

  const { runId = '', callId } = card;
  const { device } = client;
  const screen = screensOf(library.host)?.get(botId);
  // Set from within fill, which the runtime calls. It stays false if the answer is refused before
  // that.
  let filled = false;
  async function fill() {
    const done = await fillOnScreen(library, screen, card as SecretCard, value, submit);
    filled = done !== undefined;
    const { site: host, field, ref } = card as SecretCard;
    const record = { botId, chatId, runId, callId, cardId: id, host, field, ok: filled };
    // A failed audit write is swallowed, because the value may already be in the box and the run
    // still needs its answer.
    await writeAudit(library, { by: device, k: 'secret-fill', ...record }).catch(() => false);
    const status = filled ? ('filled' as const) : ('failed' as const);
    return { status, result: secretFillNote(status, { ref, submit: done?.entered }) };
  }

  // While the id is in this set, a takeover or a return of the screen leaves the card alone.
  library.answering.add(id);
  try {
    // Asked of the screen itself, as a person may have taken it before the card's status changed.
    if (screen && screen.control.holder() !== 'bot') return { ok: false, why: 'busy' };
    library.by.set(runId, device);
    const result = await library.rt.answer({ runId, cardId: id, choice: 'done', by: device, fill });
    if (!result.ok) return { ok: false, why: result.why === 'rules-full' ? 'answered' : result.why };
    if (result.done) followRun(library, chatId, { runId: result.runId ?? runId, done: result.done });
    return { ok: true, filled };
  } finally {
    library.answering.delete(id);
  }
}
