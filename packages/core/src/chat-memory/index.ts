let libraryOf = (_chat: string): string => '';

/** Says in which library a conversation is meant just now, by the folder of that. */
export function findLibraryBy(find: typeof libraryOf): void {
  libraryOf = find;
}

/** A conversation's key, and the mark that follows it where the device keeps things of a copied library by that. */
export function splitMark(name: string): [chat: string, mark: string] {
  const [chat, mark = ''] = name.split(/(~\d+)$/);
  return [chat!, mark];
}

/** Differs from that of a conversation which has the same key in another library. */
export const keyInLibrary = (chat: string): string => JSON.stringify([libraryOf(chat), chat]);

/**
 * What is kept of conversations while the application runs, by their keys. A library and a copy of it have conversations
 * of the same keys: each finds only what was kept in it.
 */
export class ChatMap<Kept> {
  readonly #libraries = new Map<string, Map<string, Kept>>();

  #where(chat: string): Map<string, Kept> | undefined {
    return this.#libraries.get(libraryOf(chat));
  }

  get(chat: string): Kept | undefined {
    return this.#where(chat)?.get(chat);
  }

  has(chat: string): boolean {
    return this.#where(chat)?.has(chat) ?? false;
  }

  set(chat: string, kept: Kept): this {
    const library = libraryOf(chat);
    const chats = this.#libraries.get(library) ?? new Map<string, Kept>();
    this.#libraries.set(library, chats.set(chat, kept));
    return this;
  }

  delete(chat: string): boolean {
    return this.#where(chat)?.delete(chat) ?? false;
  }

  /** The conversations that are found at this moment. */
  keys(): string[] {
    return [...this.#libraries].flatMap(([library, chats]) =>
      [...chats.keys()].filter((chat) => libraryOf(chat) === library),
    );
  }

  /** Those of all libraries, for what concerns the whole application. */
  all(): Kept[] {
    return [...this.#libraries.values()].flatMap((chats) => [...chats.values()]);
  }
}
