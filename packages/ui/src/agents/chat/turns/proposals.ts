import { applyProposals, type Change, type Outcome, type Proposal } from '@lumivane/ai/reading-tools';
import type { ReviewAction } from '@lumivane/core/channels';
import type { CardHead } from '@lumivane/core/formats';
import { glyphShortcuts, mt, tx } from '@lumivane/core/i18n';
import { findNode, type UndoStep, type Vault } from '@lumivane/core/library';
import { cleanErrorText, nextNonce, useAppStore } from '../../../frame/app/index.ts';
import { patchSession, platform, sessionOf, splitKey, toastError, turns, useChatStore } from '../state/index.ts';
import { onChatLoaded } from './hooks.ts';
import { saveChat } from './save.ts';

const NAMED_IN_REPORT = 12;

const applying = new Map<string, Promise<number>>();
/** Steps that a failed write left half done. The next try completes them, so that one undo still takes back all. */
const cutShort = new WeakSet<UndoStep>();

export const proposalsOf = (key: string): Proposal[] => sessionOf(key).ops ?? [];

export function setProposals(key: string, ops: Proposal[]): void {
  patchSession(key, { ops: ops.length > 0 ? ops : undefined });
}

/** Resolves when no proposals of the conversation are being written. */
export const proposalsSettled = async (key: string): Promise<void> => void (await applying.get(key));

/** Removes the pictures that were cut out for proposals which are given up. */
export function dropProposalPictures(proposals: readonly Proposal[]): void {
  const { vault } = useAppStore.getState();
  if (!vault) return;
  for (const { change } of proposals) {
    if (change.kind !== 'add' && change.kind !== 'edit') continue;
    const { set, image = '' } = change.kind === 'add' ? change.card : change.after;
    const isCutOut = /^assets\/[\w-]+\.png$/.test(image) && (change.kind === 'add' || image !== change.before.image);
    const shows = (card: CardHead) =>
      card.set === set && [card, ...(card.parts ?? [])].some((piece) => piece.image === image);
    const remove = async () => {
      await vault.read(set);
      if (!vault.known.allCards().some(shows)) await vault.fs.remove(`${set}/${image}`);
    };
    if (isCutOut) remove().catch(() => {});
  }
}

/** Leaves word for the model, which goes out with the next message. */
function report(key: string, applied: number, declined: readonly Proposal[]): void {
  const named = declined.slice(0, NAMED_IN_REPORT).map(({ entry }) => entry.text);
  const line = [
    applied > 0 && mt(`你的提议有 ${applied} 项已应用。`, `${applied} of your proposals were applied.`),
    declined.length > 0 &&
      mt(
        `有 ${declined.length} 项提议没有采用：${named.join('；')}。`,
        `Proposals not taken (${declined.length}): ${named.join('; ')}.`,
      ),
  ];
  patchSession(key, { reviewReport: [sessionOf(key).reviewReport, ...line].filter(Boolean).join(' ') || undefined });
}

function outcomeText(ok: number, skipped: number, held: number): string {
  if (held > 0) return tx('已应用 {ok} 项；{held} 项的卡片后来变了，请再看一下', { ok, held });
  if (skipped > 0) return tx('已应用 {ok} 项；{skipped} 项依赖未选中的改动，已跳过', { ok, skipped });
  return glyphShortcuts(tx('已应用 {ok} 项改动（⌘Z 可撤销）', { ok }));
}

/** Takes the reviewed proposals off the list, but for those in conflict, and gives the number applied. */
function settle(key: string, reviewed: readonly Proposal[], outcomes: ReadonlyMap<string, Outcome>): number {
  const ids = new Set(reviewed.map(({ id }) => id));
  const held: Proposal[] = [];
  const declined: Proposal[] = [];
  for (const proposal of reviewed) {
    const outcome = outcomes.get(proposal.id);
    if (outcome === undefined || outcome === 'dependent') declined.push(proposal);
    else if (outcome !== 'applied') held.push({ ...proposal, selected: false, conflict: outcome });
  }
  const count = (wanted: Outcome) => [...outcomes.values()].filter((outcome) => outcome === wanted).length;
  setProposals(key, [...held, ...proposalsOf(key).filter(({ id }) => !ids.has(id))]);
  dropProposalPictures(declined);
  report(key, count('applied'), declined);
  useAppStore.getState().showToast(outcomeText(count('applied'), count('dependent'), held.length));
  return count('applied');
}

function revealFirstAdded(applied: readonly Proposal[]): void {
  const { vault, map, editing, patch } = useAppStore.getState();
  const [node] = applied.flatMap(({ change }) => (change.kind === 'add' && change.map === map ? change.node : []));
  const shown = vault?.map(map ?? '');
  if (!node || !shown || editing !== null) return;
  // Unfolding would be a step of its own, and stand between the user and undoing the changes.
  for (let above = findNode(shown, node)?.parent; above; above = findNode(shown, above.node)?.parent)
    if (above.collapsed) return;
  patch({ reveal: { node, nonce: nextNonce() } });
}

async function write(key: string, vault: Vault, reviewed: readonly Proposal[]): Promise<number> {
  const label = tx('AI：{length} 项改动', { length: reviewed.filter(({ selected }) => selected).length });
  const last = vault.lastChange;
  try {
    await vault.readOutline();
    if (!vault.sets.has(splitKey(key).collection)) throw new Error(tx('这个集合已经不在了'));
    const outcomes = await vault.edit(
      label,
      (overlay) => applyProposals(overlay, reviewed),
      'ai',
      (previous) => cutShort.has(previous),
    );
    if (vault.lastChange) cutShort.delete(vault.lastChange);
    const applied = settle(key, reviewed, outcomes);
    revealFirstAdded(reviewed.filter(({ id }) => outcomes.get(id) === 'applied'));
    void saveChat(key);
    return applied;
  } catch (error) {
    const step = vault.lastChange;
    if (step !== last && step?.label === label) cutShort.add(step);
    useAppStore.getState().showToast(tx('改动没能保存，提议都还在：{why}', { why: cleanErrorText(error) }));
    return 0;
  }
}

/** While a turn runs in another window, only that one changes the list: it may be adding to it this moment. */
function forwarded(key: string, action: ReviewAction): boolean {
  if (!sessionOf(key).running || turns.has(key)) return false;
  platform().agent.sync.op(key, action).catch(toastError);
  return true;
}

/**
 * Applies the ticked proposals as one step to undo, tells the user how it went, and gives the number applied. When
 * the library can't be written, the list stays as it is.
 */
export async function applyAiChanges(key: string): Promise<number> {
  const { vault } = useAppStore.getState();
  const reviewed = proposalsOf(key);
  if (forwarded(key, { type: 'apply' }) || applying.has(key)) return 0;
  if (!vault || !reviewed.some(({ selected }) => selected)) return 0;
  const done = write(key, vault, reviewed).finally(() => applying.delete(key));
  applying.set(key, done);
  return done;
}

/** Proposals are named by id, since the list may grow while the user works on it. */
export function reviewProposals(key: string, action: ReviewAction): void {
  if (forwarded(key, action) || applying.has(key)) return;
  const proposals = proposalsOf(key);
  if (action.type === 'apply') return void applyAiChanges(key);
  if (action.type === 'discard') {
    setProposals(key, []);
    dropProposalPictures(proposals);
    report(key, 0, proposals);
  } else {
    const tick = ({ id, selected }: Proposal) =>
      action.type === 'all' ? action.selected : selected !== (id === action.id);
    setProposals(
      key,
      proposals.map((proposal) => ({ ...proposal, selected: tick(proposal) })),
    );
  }
  void saveChat(key);
}

// The library repoints its cards when a source is renamed or changes folder, but knows nothing of proposed ones.

type Cited = { source?: string; parts?: { source?: string }[] };

function repointed(proposal: Proposal, follow: (path: string) => string): Proposal {
  const cite = <Place extends Cited>(place: Place): Place => ({
    ...place,
    ...(place.source && { source: follow(place.source) }),
    ...(place.parts && { parts: place.parts.map(cite) }),
  });
  const inChange = (change: Change): Change => {
    if (change.kind === 'add') return { ...change, card: cite(change.card) };
    return change.kind === 'edit' ? { ...change, before: cite(change.before), after: cite(change.after) } : change;
  };
  const { change, entry } = proposal;
  return { ...proposal, change: inChange(change), entry: { ...entry, places: entry.places?.map(cite) } };
}

function repointProposals(key: string): void {
  const { vault } = useAppStore.getState();
  const { ops, running } = sessionOf(key);
  if (!vault || !ops || (running && !turns.has(key))) return;
  let moved = false;
  const follow = (path: string) => {
    const now = vault.presentPath(splitKey(key).collection, path);
    moved ||= now !== path;
    return now;
  };
  const proposals = ops.map((proposal) => repointed(proposal, follow));
  if (moved) setProposals(key, proposals);
}

export function followMovedSources(): void {
  const repointAll = () => Object.keys(useChatStore.getState().sessions).forEach(repointProposals);
  let stop: (() => void) | undefined;
  const watch = (vault?: Vault | null) => {
    stop?.();
    stop = vault?.subscribe(repointAll);
  };
  watch(useAppStore.getState().vault);
  useAppStore.subscribe(({ vault }, before) => vault !== before.vault && watch(vault));
  onChatLoaded(repointProposals);
  repointAll();
}
