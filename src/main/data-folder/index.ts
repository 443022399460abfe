import { getFolder, setFolder } from '@lumivane/runtime/launch';
import { findDataPlace, prepare } from './place.ts';

/** Chooses the data folder, once and before anything asks the runtime for it. */
export function settleDataFolder(): void {
  const place = findDataPlace(getFolder('appData'));
  prepare(place);
  setFolder('userData', place.folder);
  if (place.downloads) setFolder('downloads', place.downloads);
}

/** Removes what killed runs have left of their saves, wherever that was. Loading them would hold up the browser's launch. */
export async function tidyAfterKills(): Promise<void> {
  const { clearLeftovers } = await import('../save/index.ts');
  await clearLeftovers(getFolder('userData'));
}

/** The data folder as it lies before it is settled: under the product's former name until it has been moved. */
export function unsettledDataFolder(): string {
  const { folder, former } = findDataPlace(getFolder('appData'));
  return former?.to === folder ? former.from : folder;
}
