import type { Lyric } from '@lumivane/core/music';
import { usePianoRoll } from '../state/index.ts';
import { EXTENSION_MARKS, type NoteColumns } from './columns.ts';
import type { RollIntent } from './intents.ts';

export interface LyricToken {
  text: string;
  lang: string;
}

const SINGLE = [
  /^[_\-~＿～]$/,
  /^[\u4E00-\u9FFF\u3400-\u4DBF\uAC00-\uD7AF]$/,
  /^[\u3041-\u3096\u30A1-\u30FA][ぁぃぅぇぉゃゅょァィゥェォャュョー]?$/,
  /^[A-Za-z\u00C0-\u024F\u0400-\u04FF]+(?:['’][A-Za-z\u00C0-\u024F\u0400-\u04FF]+)*-?$/,
];

/** Whether a text is one syllable or word, which needs no splitting. */
export function isLyricToken(text: string): boolean {
  const token = text.trim();
  return SINGLE.some((form) => form.test(token));
}

const sameLyric = (a: Lyric | null | undefined, b: Lyric | null | undefined) =>
  (a?.text ?? '') === (b?.text ?? '') && (!a || !b || a.lang === b.lang);

/** What one lyric entry has changed and not yet committed. */
export class LyricEdits {
  readonly edits = new Map<string, Lyric | null>();
  /** One text was spread over several notes. */
  fromSplit = false;
  rev = 0;

  get size(): number {
    return this.edits.size;
  }

  get = (id: string): Lyric | null | undefined => this.edits.get(id);

  put(id: string, lyric: Lyric | null): void {
    this.edits.set(id, lyric?.text ? lyric : null);
    this.rev++;
  }

  assign(edits: readonly { id: string; lyric: Lyric | null }[]): void {
    for (const { id, lyric } of edits) this.edits.set(id, lyric);
    if (edits.length > 1) this.fromSplit = true;
    this.rev++;
  }

  toIntent(cols: NoteColumns): Extract<RollIntent, { kind: 'lyrics' }> | null {
    const edits = [...this.edits].flatMap(([id, lyric]) => {
      const at = cols.index.get(id);
      if (at === undefined || sameLyric(lyric, cols.lyric[at])) return [];
      const breathAfter = cols.lyric[at]?.breathAfter;
      return [{ id, lyric: lyric && { ...lyric, ...(breathAfter && { breathAfter }) } }];
    });
    return edits.length > 0 ? { kind: 'lyrics', edits, ...(this.fromSplit && { fromSplit: true }) } : null;
  }
}

/**
 * Gives each token to a note, from this one on. Notes that hold the syllable before them are passed over. Also gives
 * the tokens for which no note was left.
 */
function spreadTokens(
  tokens: readonly LyricToken[],
  cols: NoteColumns,
  from: string,
): { edits: { id: string; lyric: Lyric }[]; rest: readonly LyricToken[] } {
  const edits: { id: string; lyric: Lyric }[] = [];
  const start = cols.index.get(from) ?? cols.n;
  for (let i = start; i < cols.n && edits.length < tokens.length; i++) {
    if (i > start && EXTENSION_MARKS.has(cols.lyric[i]?.text ?? '')) continue;
    const { text, lang } = tokens[edits.length];
    edits.push({ id: cols.id[i], lyric: { text, lang } });
  }
  return { edits, rest: tokens.slice(edits.length) };
}

/** What lyric entry needs of the roll around it. */
export interface LyricHost {
  cols(): NoteColumns;
  canStart(): boolean;
  firstSelected(): string | undefined;
  /** Ends what else is going on, before an entry begins. */
  prepare(): void;
  /** Selects the note alone and scrolls it into view. */
  reveal(id: string): void;
  /** None when the engine can't split. */
  split: ((text: string) => Promise<LyricToken[]>) | null;
  commit(intent: RollIntent): Promise<unknown>;
  /** These words found no note, and the entry ends without them. */
  unplaced(text: string): void;
  /** Something that shows has changed. */
  changed(): void;
}

export type LyricDirection = 'next' | 'prev' | 'end';

/** The typing of lyrics, from note to note. Nothing reaches the song before it ends. */
export class LyricEntry {
  /** Texts shown in place of the notes' own. */
  readonly preview = new Map<string, string>();
  at: string | null = null;
  readonly #host: LyricHost;
  #edits: LyricEdits | null = null;
  /** Text that found no note, shown on the last one that was filled. */
  #spill: { id: string; text: string } | null = null;

  constructor(host: LyricHost) {
    this.#host = host;
  }

  get lyricOpen(): boolean {
    return this.#edits !== null || usePianoRoll.getState().lyric !== null;
  }

  /** The note's words, with what was typed and not yet committed. */
  lyricText(id: string): string {
    const pending = this.#edits?.get(id);
    if (pending !== undefined) return pending?.text ?? '';
    const cols = this.#host.cols();
    return cols.lyric[cols.index.get(id) ?? -1]?.text ?? '';
  }

  startLyric(given?: string): boolean {
    const host = this.#host;
    const id = given ?? host.firstSelected();
    if (!host.canStart() || id === undefined || !host.cols().index.has(id)) return false;
    host.prepare();
    this.#edits ??= new LyricEdits();
    this.#show(id);
    return true;
  }

  async lyricTyping(id: string, text: string): Promise<void> {
    const { split } = this.#host;
    const edits = this.#edits;
    if (!split || !edits) return;
    const tokens = await split(text).catch((): LyricToken[] => []);
    const cols = this.#host.cols();
    if (this.#edits !== edits || usePianoRoll.getState().lyric?.id !== id || !cols.index.has(id)) return;
    this.#refreshPreview();
    if (tokens.length > 1)
      for (const edit of spreadTokens(tokens, cols, id).edits.slice(1)) this.preview.set(edit.id, edit.lyric.text);
    this.#host.changed();
  }

  async lyricCommit(id: string, text: string, direction: LyricDirection): Promise<{ id: string; text: string } | null> {
    const host = this.#host;
    this.#edits ??= new LyricEdits();
    const edits = this.#edits;
    const isSpill = this.#spill?.id === id && this.#spill.text === text;
    const isSame = text === this.lyricText(id);
    const isEnd = direction === 'end';
    this.#spill = null;
    // The roll may be gone before the words are split.
    if (isEnd) this.#close();
    let last = id;
    let rest = '';
    if (host.cols().index.has(id) && !isSpill && !isSame) {
      const typed = text.trim();
      const tokens = host.split && typed ? await host.split(typed).catch(() => null) : null;
      if (!isEnd && (this.#edits !== edits || !host.cols().index.has(id))) return null;
      if (tokens && tokens.length > 1) {
        const spread = spreadTokens(tokens, host.cols(), id);
        edits.assign(spread.edits);
        last = spread.edits.at(-1)?.id ?? id;
        rest = spread.rest.map((token) => token.text).join(' ');
      } else edits.put(id, tokens?.[0] ?? { text: typed });
    }
    this.#refreshPreview(edits);
    const next = rest ? last : this.#neighbour(last, direction);
    if (isEnd || next === undefined) {
      const unplaced = isSpill ? text : rest;
      if (unplaced) host.unplaced(unplaced);
      if (!isEnd) this.#close();
      await this.#write(edits);
      return null;
    }
    this.#show(next);
    if (rest) this.#spill = { id: next, text: rest };
    return { id: next, text: rest || this.lyricText(next) };
  }

  async endLyric(commit: boolean): Promise<void> {
    if (!this.lyricOpen) return;
    const edits = this.#edits;
    this.#close();
    await this.#write(commit ? edits : null);
  }

  #close(): void {
    this.#edits = null;
    this.#spill = null;
    this.at = null;
    usePianoRoll.setState({ lyric: null });
  }

  async #write(edits: LyricEdits | null): Promise<void> {
    const intent = edits?.toIntent(this.#host.cols());
    if (intent) {
      this.#host.changed();
      await this.#host.commit(intent);
    }
    // A new entry may have begun meanwhile.
    this.#refreshPreview();
    this.#host.changed();
  }

  #neighbour(id: string, direction: LyricDirection): string | undefined {
    const cols = this.#host.cols();
    const at = cols.index.get(id);
    return at === undefined || direction === 'end' ? undefined : cols.id[at + (direction === 'next' ? 1 : -1)];
  }

  #show(id: string): void {
    this.at = id;
    this.#host.reveal(id);
    usePianoRoll.setState({ lyric: { id } });
    this.#host.changed();
  }

  #refreshPreview(edits = this.#edits): void {
    this.preview.clear();
    for (const [id, lyric] of edits?.edits ?? []) this.preview.set(id, lyric?.text ?? '');
  }
}
