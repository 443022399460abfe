import { readdir } from 'node:fs/promises';
import { getFolder, setFolder } from '@lumivane/runtime/launch';
import { removeLeftovers } from '../save/index.ts';
import { findDataPlace, prepare } from './place.ts';

/** Chooses the data folder, once and before anything asks the runtime for it. */
export function settleDataFolder(): void {
  const place = findDataPlace(getFolder('appData'));
  prepare(place);
  void readdir(place.folder).then((names) => removeLeftovers(place.folder, names));
  setFolder('userData', place.folder);
  if (place.downloads) setFolder('downloads', place.downloads);
}

/** The data folder as it lies before it is settled: under the product's former name until it has been moved. */
export function unsettledDataFolder(): string {
  const { folder, former } = findDataPlace(getFolder('appData'));
  return former?.to === folder ? former.from : folder;
}
