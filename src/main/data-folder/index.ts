import { readdirSync } from 'node:fs';
import { getFolder, setFolder } from '@lumivane/runtime/launch';
import { findDataPlace, prepare } from './place.ts';

/** Chooses the data folder, once and before anything asks the runtime for it. */
export function settleDataFolder(): void {
  const place = findDataPlace(getFolder('appData'));
  prepare(place);
  setFolder('userData', place.folder);
  if (place.downloads) setFolder('downloads', place.downloads);
}

/** Removes what a killed run has left of its saves. Loading them would hold up the browser's launch. */
export async function tidyDataFolder(): Promise<void> {
  const { removeLeftovers } = await import('../save/index.ts');
  const folder = getFolder('userData');
  await removeLeftovers(folder, readdirSync(folder));
}

/** The data folder as it lies before it is settled: under the product's former name until it has been moved. */
export function unsettledDataFolder(): string {
  const { folder, former } = findDataPlace(getFolder('appData'));
  return former?.to === folder ? former.from : folder;
}
