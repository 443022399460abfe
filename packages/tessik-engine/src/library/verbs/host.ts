/*
 * Holds what the verbs of the library have in common: the types of their tables, the checks of
 * arguments, and Host, which creates the catalogue, locations, jobs, packs and shelf once and lets
 * all verbs share them. A verb takes its arguments through textIn or placeIn, finds its pack with
 * packNamed, and reports a change through `changed`, which the jobs call too.
 */
import { existsSync } from 'node:fs';
import { dirname, isAbsolute } from 'node:path';
import type { LibraryEvent, LibraryVerb, LibraryVerbs } from '@lumivane/core/music';
import type { Call, Context, Song } from '../../engine/index.ts';
import { Catalogue } from '../catalogue/catalogue.ts';
import { Jobs } from '../catalogue/jobs.ts';
import { Locations } from '../locations.ts';
import { type Pack, Packs } from '../packs.ts';
import { Refused } from '../refused.ts';
import { type Shelf, shelfOf } from '../shelf.ts';

export type Args = Record<string, unknown>;
/** What agents may ask has answers of its own. */
export type Verbs = Record<string, (args: Args, call: Call, song?: Song) => unknown>;

/** Arguments by their names; whoever has sent them, their values may be anything. */
export type Given<Verb extends LibraryVerb> = { readonly [Name in keyof LibraryVerbs[Verb][0]]?: unknown };

/** What answers the user. */
export type Handlers = {
  /**
   * Ties each verb to its own arguments and result, so that a verb left out or a result of the
   * wrong shape is a type error.
   */
  [Verb in LibraryVerb]: (
    args: Given<Verb>,
    call: Call,
    song?: Song,
  ) => LibraryVerbs[Verb][1] | Promise<LibraryVerbs[Verb][1]>;
};

export const textIn = (args: object, ...names: string[]): string => {
  const value = names.map((name) => (args as Args)[name]).find((one) => typeof one === 'string' && one !== '');
  if (typeof value === 'string') return value;
  throw new Refused('bad_request', `${names[0]} is missing`);
};

/**
 * Gives back an absolute path that existed when it was checked and is not the root; anything else
 * is refused, with the relative path first because the disk would resolve it against the working
 * directory.
 */
export function placeIn(args: object, ...names: string[]): string {
  const path = textIn(args, ...names);
  if (!isAbsolute(path)) throw new Refused('io', 'The path is not absolute');
  if (!existsSync(path)) throw new Refused('not_found', path);
  // Everything on the computer is no sound library.
  if (dirname(path) === path) throw new Refused('io', path);
  return path;
}

/** What all requests to the library work on. */
export class Host {
  readonly context: Context;
  readonly catalogue: Catalogue;
  readonly locations: Locations;
  readonly jobs: Jobs;
  readonly packs: Packs;
  readonly shelf: Shelf;

  constructor(context: Context) {
    this.context = context;
    this.catalogue = new Catalogue(context);
    this.locations = new Locations(context);
    // `packs` is assigned only on the next line. The arrow function looks it up when it is called,
    // so the jobs must not report a change while they are being constructed.
    this.jobs = new Jobs(context, this.catalogue, this.locations, (pack, change) => this.changed(pack, change));
    this.packs = new Packs(context, this.locations, this.catalogue);
    this.shelf = shelfOf(context);
  }

  get lang(): 'zh' | 'en' {
    return this.context.lang();
  }

  async packNamed(args: object): Promise<Pack> {
    const id = textIn(args, 'pack');
    const pack = (await this.packs.all()).find((one) => one.id === id);
    if (pack) return pack;
    throw new Refused('not_in_catalog', id);
  }

  /** Those that lie in the library, and not only beside it. */
  async ownPacks(): Promise<Pack[]> {
    return (await this.packs.all()).filter(({ location }) => location !== null);
  }

  tell(event: LibraryEvent): void {
    this.context.ports.emit({ ev: 'library', event });
  }

  /**
   * Forgets the packs before telling anyone, so that listeners who ask again come after it. Each
   * song then gets an 'assets' event, because its sounds may have appeared, moved or gone.
   */
  changed(pack: string, change: string): void {
    this.packs.forget();
    this.tell({ event: 'libraryChanged', pack, change });
    for (const { id } of this.context.songs.all()) this.context.ports.emit({ ev: 'assets', project: id });
  }
}
