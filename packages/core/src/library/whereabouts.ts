/** What a set says of a source, and says again when the source comes back. */
export interface Seat {
  added?: string;
  /** Who brought it, if not the user. */
  maker?: string;
  /** By what cards know it. */
  id?: string;
  /** Among the sources whose order the user has chosen; -1 for none. */
  index: number;
}

/** Where sources and cards have gone that this window has known elsewhere, by their library paths and their keys. */
export class Whereabouts {
  /** Called with the old and the new library path of each source, or folder of them, that gets another one. */
  readonly onSourceMoved = new Set<(from: string, to: string) => void>();
  /** Where this window has moved sources, or given them another name. */
  private readonly sources = new Map<string, string>();
  /** Sources that others have removed or renamed, with the paths of all that their set held until then. */
  private readonly lost = new Map<string, ReadonlySet<string>>();
  /** By what cards knew sources of which their set says nothing any more: they are about to move. */
  private readonly ids = new Map<string, string>();
  /** What sources that left a set had there, by the library path that they had. */
  private readonly seats = new Map<string, Seat>();
  /** The other keys that cards have had, since they went to another set or came back. */
  private readonly cards = new Map<string, string>();

  noteSource(from: string, to: string): void {
    this.sources.delete(to);
    this.sources.set(from, to);
  }

  /** Another source has taken the path since, and must not be mistaken for the first. */
  forgetSource(from: string): void {
    this.sources.delete(from);
  }

  /** Where it went from there, and maybe on since. */
  nextPath(file: string): string | undefined {
    return this.sources.get(file);
  }

  presentPath(file: string): string {
    let now = file;
    while (this.sources.has(now)) now = this.sources.get(now)!;
    return now;
  }

  /** The paths of the set's sources as they were `known`, and as they are now. */
  noteLost(known: ReadonlySet<string>, present: ReadonlySet<string>, fileOf: (path: string) => string): void {
    for (const path of known.difference(present)) this.lost.set(fileOf(path), known);
    if (this.lost.size > 0) for (const path of present) this.lost.delete(fileOf(path));
    if (this.ids.size > 0) for (const path of known.difference(present)) this.ids.delete(fileOf(path));
  }

  noteId(file: string, id: string): void {
    this.ids.set(file, id);
  }

  /** Another source may lie there by now. */
  forgetId(file: string): void {
    this.ids.delete(file);
  }

  formerId(file: string): string | undefined {
    return this.ids.get(file);
  }

  /** What lay in the set beside a source that others have removed or renamed, and that itself. */
  knownBeside(file: string): ReadonlySet<string> | undefined {
    return this.lost.get(file);
  }

  noteSeat(file: string, seat: Seat): void {
    this.seats.set(file, seat);
  }

  seatAt(file: string): Seat | undefined {
    return this.seats.get(file);
  }

  /** What is being written in the card follows, also when the move is undone. */
  noteCard(from: string, to: string): void {
    this.cards.set(from, to);
    this.cards.set(to, from);
  }

  otherKey(card: string): string | undefined {
    return this.cards.get(card);
  }
}
