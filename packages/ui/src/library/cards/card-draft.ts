import { type Card, type CardPart, cardKey, cardPath } from '@lumivane/core/formats';
import { tx } from '@lumivane/core/i18n';
import { followPart, Passage, type Vault } from '@lumivane/core/library';
import { mergeTexts } from '@lumivane/core/text';
import { keepSaving, noteUnsaved, type Unsaved } from '../../frame/app/index.ts';
import { saveAfter } from '../../kit/controls/index.ts';
import { type CardText, textOf } from './change-card.ts';
import { isDeletedHere } from './deleted-here.ts';
import { textName } from './text-name.ts';

const PAUSE = 700;
/** Who never pauses is saved all the same. */
const MOST_UNSAVED = 1000;

/** Which of the card's texts is the one that was `text` in `seen`; null for a part that is gone. */
function textNow(seen: Card, text: CardText, card: Card): CardText | null {
  return typeof text === 'number' ? followPart(seen.parts ?? [], text, card.parts ?? []) : text;
}

function withText(card: Card, text: CardText, value: string, lostPart?: CardPart): Card {
  const updated = new Date().toISOString();
  if (text === 'note') return { ...card, note: value, updated };
  if (text === 'excerpt') return { ...card, excerpt: value || undefined, updated };
  const { parts = [] } = card;
  return { ...card, parts: parts.toSpliced(text, 1, { ...(parts[text] ?? lostPart), excerpt: value }), updated };
}

interface Words {
  /** The card as last looked at, and which of its texts this is. */
  seen: Card;
  text: CardText;
  /** The stored text that `mine` builds on. */
  base: string;
  mine: string;
}

/** The card as it is now with these words in it, and which of its texts has them. */
function writtenInto(card: Card, { seen, text: was, base, mine }: Words): { card: Card; text: CardText } {
  const now = textNow(seen, was, card);
  const text = now ?? card.parts?.length ?? 0;
  const stored = textOf(card, text);
  const merged = now === null ? mine : mergeTexts(base, mine, stored);
  return { card: merged === stored ? card : withText(card, text, merged, seen.parts?.[was as number]), text };
}

/**
 * A card's text while it is being written. It saves itself after a short pause and takes in what is changed elsewhere
 * meanwhile. All that is written until `end` is one step to undo.
 */
export class CardDraft {
  value: string;
  /** The library that holds the card; another one may be opened meanwhile. */
  readonly vault: Vault;
  readonly #card: string;
  /** The name of its words among what is unsaved. */
  readonly #id: string;
  /** The card as last looked at, and which of its texts this is: parts move up when an earlier one is split off. */
  #seen: Card;
  #text: CardText;
  readonly #changed: () => void;
  /** The stored text that `value` builds on. */
  #base: string;
  /** What the editor shows; merged texts reach it a moment late. */
  #shown: string;
  /** All that is written until `end`. */
  #passage = new Passage();
  #timer: ReturnType<typeof setTimeout> | undefined;
  #typedSince: number | undefined;
  #writing: Promise<void> | undefined;

  /** `changed` is called whenever `value` is another one, or has been saved. */
  constructor(vault: Vault, card: Card, text: CardText, changed: () => void) {
    const stored = textOf(card, text);
    this.vault = vault;
    this.#card = cardKey(card);
    this.#id = `${this.#card} ${textName(card, text)}`;
    this.#seen = card;
    this.#text = text;
    this.#changed = changed;
    this.value = stored;
    this.#base = stored;
    this.#shown = stored;
  }

  /** The card may have gone to another set with its source. */
  get #key(): string {
    return this.vault.presentCard(this.#card);
  }

  get saved(): boolean {
    return this.value === this.#base && !this.#writing;
  }

  type(text: string): void {
    this.value = mergeTexts(this.#shown, text, this.value);
    this.#shown = text;
    this.#typedSince ??= Date.now();
    this.vault.beingWritten.add(this.#key);
    this.#saveIn(Math.min(PAUSE, Math.max(0, this.#typedSince + MOST_UNSAVED - Date.now())));
    noteUnsaved(this.#id, this.#words());
    this.#changed();
  }

  shown(text: string): void {
    this.#shown = text;
  }

  /** Takes in what the library holds now. */
  follow(): void {
    const card = this.vault.card(this.#key);
    if (!card || this.#writing) return;
    const text = textNow(this.#seen, this.#text, card);
    // Saving makes the part anew for words that are in no file yet.
    if (text === null && !this.saved) return;
    this.#seen = card;
    this.#text = text ?? this.#text;
    const stored = textOf(card, this.#text);
    if (stored === this.#base) return;
    this.value = mergeTexts(this.#base, this.value, stored);
    this.#base = stored;
    this.#changed();
  }

  /** With `atOnce` there is no time left to look at what others wrote meanwhile. */
  save(atOnce = false): Promise<void> {
    return keepSaving(this.#id, this.#words(atOnce));
  }

  #words(atOnce = false): Unsaved {
    return {
      save: () => this.#save(atOnce),
      text: () => this.value,
      isHomeless: () => !this.vault.known.card(this.#key),
      inCard: (vault, now) => {
        const card = vault === this.vault && !this.saved ? now(this.#key) : undefined;
        return (
          card && writtenInto(card, { seen: this.#seen, text: this.#text, base: this.#base, mine: this.value }).card
        );
      },
    };
  }

  async #save(atOnce: boolean): Promise<void> {
    clearTimeout(this.#timer);
    while (this.#writing) await this.#writing.catch(() => {});
    if (this.saved) return;
    this.#writing = this.#write(atOnce);
    await this.#writing;
  }

  /** Saves; what is written from then on is another step to undo. */
  async end(): Promise<void> {
    await this.save();
    this.#passage = new Passage();
  }

  #saveIn(delay: number): void {
    clearTimeout(this.#timer);
    this.#timer = saveAfter(delay, () => void this.save());
  }

  async #write(atOnce: boolean): Promise<void> {
    this.#typedSince = undefined;
    try {
      // Another window's change may be on disk before it is heard of.
      const known = this.vault.card(this.#key);
      if (known && !atOnce) await this.vault.reloadPaths([cardPath(known)]);
      const [base, mine, seen, was] = [this.#base, this.value, this.#seen, this.#text];
      const written = await this.vault.edit(
        this.#text === 'note' ? tx('修改笔记') : tx('修改摘录'),
        (overlay) => {
          const card = overlay.card(this.#key);
          if (!card) return null;
          const written = writtenInto(card, { seen, text: was, base, mine });
          if (written.card !== card) overlay.putCard(written.card);
          return written;
        },
        'user',
        this.#passage,
      );
      if (written === null) {
        if (isDeletedHere(this.vault, this.#key)) return;
        throw new Error(tx('这张卡片在别处被删掉了'));
      }
      this.#seen = written.card;
      this.#text = written.text;
      this.#base = textOf(written.card, written.text);
      this.value = mergeTexts(mine, this.value, this.#base);
    } finally {
      this.#writing = undefined;
      if (this.value === this.#base) for (const key of [this.#card, this.#key]) this.vault.beingWritten.delete(key);
      this.follow();
      this.#changed();
    }
  }
}
