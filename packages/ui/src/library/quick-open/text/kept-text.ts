import { mergeTexts } from '@lumivane/core/text';
import { saveAfter } from '../../../kit/controls/index.ts';

const PAUSE = 800;

export interface KeptTextPorts {
  /** What the editor holds. */
  text(): string;
  /** Shows what others made of the text; it is not to be saved. */
  replace(text: string): void;
  /** Whether the editor can't take another text right now. `catchUp` is to be called once it can. */
  isBusy(): boolean;
  /** `former` is the text that it was made from. */
  save(text: string, former: string): Promise<unknown>;
  /** How the latest save ended; null when all is well. */
  ended(failure: { error: unknown } | null): void;
}

const withPlainLineEnds = (text: string) => text.replace(/\r\n?/g, '\n');

/** Keeps an edited text and its file together: saves what is typed, and takes in what others change. */
export class KeptText {
  readonly #ports: KeptTextPorts;
  /** The text in the file, as far as this side knows. */
  #saved: string;
  #outside: string | null = null;
  #saving: Promise<boolean> | null = null;
  #timer: ReturnType<typeof setTimeout> | undefined;

  constructor(text: string, ports: KeptTextPorts) {
    this.#saved = withPlainLineEnds(text);
    this.#ports = ports;
  }

  typed(): void {
    clearTimeout(this.#timer);
    this.#timer = saveAfter(PAUSE, () => void this.flush());
  }

  /** Saves what is not saved yet; tells whether everything is. */
  async flush(): Promise<boolean> {
    clearTimeout(this.#timer);
    while (this.#saving) await this.#saving;
    return this.#save();
  }

  /** The last chance to save: nothing is waited for. */
  leave(): void {
    clearTimeout(this.#timer);
    void this.#save();
  }

  /** The text that the file has now. */
  receive(text: string): void {
    this.#outside = withPlainLineEnds(text);
    this.catchUp();
  }

  catchUp(): void {
    // Until a save has ended, nobody can tell whether the other text already holds what was saved.
    if (this.#outside === null || this.#saving || this.#ports.isBusy()) return;
    const theirs = this.#outside;
    this.#outside = null;
    if (theirs === this.#saved) return;
    const mine = this.#ports.text();
    const text = mergeTexts(this.#saved, mine, theirs);
    this.#saved = theirs;
    if (text !== mine) this.#ports.replace(text);
  }

  #save(): Promise<boolean> {
    const text = this.#ports.text();
    const former = this.#saved;
    if (text === former) return Promise.resolve(true);
    this.#saved = text;
    const end = (failure: { error: unknown } | null) => {
      // What could not be saved is tried again the next time.
      if (failure) this.#saved = former;
      this.#saving = null;
      this.#ports.ended(failure);
      this.catchUp();
      return failure === null;
    };
    const saving = this.#ports.save(text, former).then(
      () => end(null),
      (error) => end({ error }),
    );
    this.#saving = saving;
    return saving;
  }
}
