import { parentPort, workerData } from 'node:worker_threads';
import { identityOfFolder } from '../regular-files/index.ts';
import { callsOver } from '../thread-calls/index.ts';
import { createDocuments, itemsOfDocument } from './documents.ts';
import { lastingIndex } from './lasting-index.ts';
import { libraryFiles } from './library-files.ts';

export interface LastingData {
  root: string;
  place: string;
  /** The folder with the texts of documents. */
  documents: string;
}

const { root, place, documents: folder } = workerData as LastingData;
const files = libraryFiles(root);
// Whoever reads documents is not here: those that were read before are known.
const documents = createDocuments(folder, async () => ({ ok: false }));

callsOver(
  parentPort!,
  lastingIndex(place, {
    files,
    identity: `${root} ${identityOfFolder(root)}`,
    readDocument: async (source) => [...(await itemsOfDocument(documents, source, files.place))],
  }),
);
