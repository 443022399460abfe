/*
 * Answers questions about the packs in the library and keeps the user's favourites and recently
 * used sounds. Packs come from the host's collection and personal lists from the shelf, and the
 * two are joined for each answer. Asking for a pack's details may first measure the ranges of its
 * singers, after which the pack is fetched again. Previews are made only for instruments that are
 * installed.
 */
import { readFile, stat } from 'node:fs/promises';
import { extname } from 'node:path';
import { creditOf, isMeasured, measureRange } from '../../singer/index.ts';
import type { CataloguePack } from '../catalogue/catalogue.ts';
import { termsOf } from '../catalogue/plan.ts';
import type { Pack } from '../packs.ts';
import { clearPreviews, previewOf, previewsBytes } from '../phrase.ts';
import { Refused } from '../refused.ts';
import { instrumentsOf, licenseOf, listed, packRow } from '../rows.ts';
import { type Handlers, type Host, textIn } from './host.ts';

const LARGEST_PICTURE = 2 ** 20;

/** A singer's portrait, as an address that a page can show. */
async function pictureOf({ voices }: Pack): Promise<{ picture?: string }> {
  // Takes the first voice that has a picture. A file that is absent, empty or larger than
  // 1,048,576 bytes yields no `picture` field at all, so a details answer never fails or swells
  // because of a portrait.
  const file = voices.find(({ picture }) => picture)?.picture;
  const size = file ? (await stat(file).catch(() => undefined))?.size : undefined;
  if (!file || !size || size > LARGEST_PICTURE) return {};
  // Lowercasing comes first so that `.JPG` is caught as well: `face.JPG` gives `JPG`, `jpg`, then
  // `jpeg`, as the media type is `image/jpeg`.
  const kind = extname(file).slice(1).toLowerCase().replace('jpg', 'jpeg');
  return { picture: `data:image/${kind};base64,${await readFile(file, 'base64')}` };
}

/**
 * Tier 1 gives an empty text, which the details turn into null. Above it the parts are joined in
 * the order of name with authors, licence label and address: `Keys (A, B), label, address`.
 */
const attributionOf = ({ names, authors, license, tier }: CataloguePack, lang: 'zh' | 'en') =>
  tier > 1 ? [`${names[lang]} (${authors.join(', ')})`, license.label, license.url].join(', ') : '';

/** So many singers of a pack are listened to while somebody waits for its details. */
const MOST_HEARD = 8;

export const shelfVerbs = (
  host: Host,
): Pick<
  Handlers,
  'list' | 'details' | 'favorite' | 'favorites' | 'touch' | 'recents' | 'preview' | 'clearPreviews'
> => ({
  list: async (args) => ({
    ...listed(await host.packs.all(), args, host.lang, await host.shelf.read()),
    catalog: await host.catalogue.about(),
  }),
  async details(args) {
    const found = await host.packNamed(args);
    // With 20 unmeasured voices this call takes the first 8 and leaves 12. A voice that can't be
    // measured is passed over, so it doesn't keep the details from being shown.
    const unheard = found.voices.filter(({ path }) => !isMeasured(path)).slice(0, MOST_HEARD);
    await Promise.all(unheard.map(({ path }) => measureRange(path).catch(() => undefined)));
    // `found` was read before the measuring, so the collection is told to forget and the pack is
    // looked up anew. Without that the answer would be built from the earlier reading.
    if (unheard.length > 0) host.packs.forget();
    const pack = unheard.length > 0 ? await host.packNamed(args) : found;
    const { favorites } = await host.shelf.read();
    const { voices, listing } = pack;
    // Only packs with a catalogue listing have terms here. For others the licence, authors and
    // terms text below are gathered from the voices themselves.
    const terms = listing ? termsOf(listing.pack) : null;
    return {
      ...packRow(pack, host.lang, favorites),
      licenseDetail: {
        label: licenseOf(pack, host.lang),
        url: listing?.pack.license.url ?? voices.find((voice) => voice.license)?.license?.url ?? '',
        authors: listing?.pack.authors ?? voices.flatMap(({ author }) => author ?? []),
        attribution: (listing ? attributionOf(listing.pack, host.lang) : voices.map(creditOf).join('\n')) || null,
        text: voices.flatMap(({ terms }) => terms ?? []).join('\n\n') || null,
      },
      terms: terms && {
        termsId: terms.termsId,
        summary: terms.summary[host.lang],
        summaries: terms.summary,
        url: terms.url,
        restrictions: terms.restrictions,
        mustConfirm: listing?.pack.tier === 3,
      },
      manual: listing?.pack.page ? { pageUrl: listing.pack.page } : null,
      instruments: instrumentsOf(pack, host.lang),
      path: pack.path,
      ...(await pictureOf(pack)),
    };
  },
  async favorite(args) {
    const { id } = await host.packNamed(args);
    const { favorites } = await host.shelf.change((stored) => {
      // The id is removed before it is added again, so it never appears twice and moves to the
      // end: marking `a` in `a, b, c` gives `b, c, a`. Leaving out `on` counts as marking.
      const others = stored.favorites.filter((one) => one !== id);
      return { favorites: args.on === false ? others : [...others, id] };
    });
    return { favorites };
  },
  favorites: async () => ({ favorites: (await host.shelf.read()).favorites }),
  async touch(args) {
    // Pack and entry are kept as one string, for example `keys#Piano.sfz`, or just `keys` when no
    // entry is given.
    const entry = typeof args.entry === 'string' && args.entry !== '' ? `#${args.entry}` : '';
    await host.shelf.touch(textIn(args, 'pack') + entry);
    return { ok: true };
  },
  recents: async () => ({ recents: (await host.shelf.read()).recents }),
  async preview(args, call) {
    const pack = await host.packNamed(args);
    // Without an entry the first installed instrument is played. A named entry is found even when
    // it isn't installed, and is then refused below instead of being replaced by another.
    const one = pack.instruments.find(({ entry, installed }) =>
      args.entry === undefined ? installed : entry === args.entry,
    );
    if (!one?.installed) throw new Refused('not_installed');
    return previewOf(host.context, pack, one, call);
  },
  async clearPreviews() {
    // Must be measured before the clearing, as the answer tells how many bytes were there.
    const bytes = await previewsBytes(host.context);
    await clearPreviews(host.context);
    return { bytes };
  },
});
