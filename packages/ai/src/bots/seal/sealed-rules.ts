import type { BotRule, RuleBook, RulesView } from '@lumivane/core/bots';
import { tx } from '@lumivane/core/i18n';
import { createQueue } from '@lumivane/core/queue';
import type { SealPort, VaultRef, VaultStore } from '../ports/index.ts';
import { bookHash, sealed, verifySeal } from './seal.ts';

type Why = NonNullable<RulesView['broken']>['why'];

export interface SealOptions {
  library: VaultRef;
  store: Pick<VaultStore, 'rules' | 'saveRules' | 'rulesExists'>;
  port: SealPort;
  now(): number;
  log(tag: string, ...values: unknown[]): void;
  /** The book was found broken, or is whole again. */
  changed(view: RulesView): void;
  /** What a refused change or confirmation fails with. */
  conflict(message: string): Error;
}

export function brokenText(why: Why): string {
  const reasons: Record<Why, string> = {
    missing: tx('规则表不见了'),
    key: tx('规则表要你重新确认'),
    mac: tx('规则表在别处改过'),
  };
  return reasons[why];
}

/** The owner's rule book behind a seal: what somebody else has written into its file gives bots no right. */
export function createSealedRules({ library, store, port, now, log, changed, conflict }: SealOptions) {
  let marked = false;
  let saved = false;
  let good: { ask: BotRule[]; updated: number } | undefined;
  let broken: RulesView['broken'];
  let rev: string | undefined;
  const inTurn = createQueue();

  async function save(book: RuleBook): Promise<void> {
    await store.saveRules(sealed(book, await port.key(), library.key));
    good = { ask: book.ask, updated: book.updated };
    marked = true;
    if (saved) return;
    await port.markSealed(library.key);
    saved = true;
  }

  async function whyBroken(book: RuleBook, exists: boolean): Promise<Why | undefined> {
    if (!marked && (await port.sealed(library.key))) {
      marked = true;
      saved = true;
    }
    if (!exists) return marked ? 'missing' : undefined;
    const state = await port.state();
    if (book.seal !== undefined) {
      const check = verifySeal(book, await port.key(), library.key);
      const foreign = check === 'other' || (check === 'unknown' && state === 'replaced');
      if (!marked && foreign) return 'key';
      if (check !== 'ok' || book.updated < (good?.updated ?? 0)) return 'mac';
      good = { ask: book.ask, updated: book.updated };
      marked = true;
      if (!saved) await port.markSealed(library.key);
      saved = true;
      return undefined;
    }
    if (marked) return 'mac';
    if (state === 'replaced') return 'key';
    if (port.legacy && book.allow.length + (book.pending?.length ?? 0) > 0)
      return (await port.legacy(library.key)) ? 'key' : 'mac';
    await save(book);
    return undefined;
  }

  /** Nothing is allowed, and the last rules that are known to be the owner's still make bots ask. */
  const safeForm = (book: RuleBook): RuleBook => {
    const { seal: _, pending: __, ...rest } = book;
    return { ...rest, allow: [], ask: good?.ask ?? book.ask };
  };

  const view = (book: RuleBook): RulesView => ({ book, ...(broken && { broken }), ...(rev && { rev }) });

  async function check(): Promise<RulesView> {
    const book = await store.rules();
    let why: Why | undefined;
    try {
      why = await whyBroken(book, await store.rulesExists());
    } catch (error) {
      log('bot-rules-seal', String(error).slice(0, 300));
      why = 'key';
    }
    const before = { why: broken?.why, rev };
    if (broken?.why !== why) broken = why && { at: broken?.at ?? now(), why };
    rev = broken && bookHash(book);
    if (before.why !== why || before.rev !== rev)
      try {
        changed(view(book));
      } catch (error) {
        log('bot-rules-seal', String(error).slice(0, 300));
      }
    return view(book);
  }

  return {
    /** The book as it stands in the file, and what is wrong with it. */
    state: () => inTurn(check),
    /** The book to judge by. */
    async rules(): Promise<RuleBook> {
      const { book, broken: wrong } = await inTurn(check);
      return wrong ? safeForm(book) : book;
    },
    saveRules: (book: RuleBook): Promise<void> =>
      inTurn(async () => {
        await check();
        if (broken) throw conflict(brokenText(broken.why));
        await save(book);
      }),
    /** The owner takes the book as it was shown, or only what is safe of it. False when nothing was wrong. */
    resolve: (trust: boolean, seen?: string): Promise<{ view: RulesView; resolved: boolean }> =>
      inTurn(async () => {
        const { book } = await check();
        if (!broken) return { view: view(book), resolved: false };
        if ((trust || seen !== undefined) && seen !== rev) throw conflict(tx('规则表又变了，看过再点'));
        const next = trust ? book : { ...safeForm(book), updated: Math.max(now(), (good?.updated ?? 0) + 1) };
        // A trusted older copy would otherwise count as put back by somebody at once.
        await save(trust && good && next.updated < good.updated ? { ...next, updated: good.updated + 1 } : next);
        broken = undefined;
        rev = undefined;
        const shown = view(await store.rules());
        changed(shown);
        return { view: shown, resolved: true };
      }),
  };
}

export type SealedRules = ReturnType<typeof createSealedRules>;
