/*
 * Fetches the list of assets whenever the pack changes, narrows it to that pack, and shows the
 * singers and speakers whose range can be put into words.
 */
import { tx } from '@lumivane/core/i18n';
import { useEffect, useState } from 'react';
import { type Fields, fieldsOf, listOf, runProjectTool } from '../session/index.ts';
import { rangeText, type VocalAsset, vocalAssetsOf } from '../singers/index.ts';

/** Only what belongs to a pack, from every list of an answer. */
const ofPack = (answer: Fields, pack: string): Fields => ({
  assets: Object.values(answer)
    .flatMap(listOf)
    .filter((asset) => fieldsOf(asset.pack)?.id === pack),
});

/** How low and how high the singers of a pack sing. */
export function VocalRangeSection({ pack }: { pack: string }) {
  const [singers, setSingers] = useState<VocalAsset[]>([]);
  useEffect(() => {
    // The cleanup turns this off, so a late answer for an earlier pack can't overwrite the singers
    // of the present one.
    let isCurrent = true;
    setSingers([]);
    void runProjectTool('tessik_list_assets', { builtin: false }, { quiet: true }).then((answer) => {
      if (isCurrent && answer) setSingers(vocalAssetsOf(ofPack(answer, pack)));
    });
    return () => {
      isCurrent = false;
    };
  }, [pack]);
  // One flat list, each singer followed by its speakers: a singer with two speakers gives three
  // rows.
  const rows = singers.flatMap(({ path, name, range, speakers }) => [
    { key: path, name, range },
    ...speakers.map((speaker) => ({ key: `${path} ${speaker.name}`, ...speaker })),
  ]);
  // When no row has a range to show, the heading is left out too.
  const known = rows.filter(({ range }) => range && rangeText(range) !== '');
  if (known.length === 0) return null;
  return (
    <section data-sec="range">
      <h4>{tx('音域')}</h4>
      <ul>
        {known.map(({ key, name, range }) => (
          <li key={key}>
            {name} <small>{range && rangeText(range)}</small>
          </li>
        ))}
      </ul>
    </section>
  );
}
