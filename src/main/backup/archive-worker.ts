/*
 * Runs `writeArchive` on its job, posting shares as numbers, at least 100 ms apart, then the
 * left-out paths.
 */
import { parentPort, workerData } from 'node:worker_threads';
import { writeArchive } from './archive.ts';

const REPORT_EVERY = 100;
let reported = 0;

const lacking = writeArchive(workerData, (share) => {
  if (performance.now() - reported < REPORT_EVERY) return;
  reported = performance.now();
  parentPort!.postMessage(share);
});
parentPort!.postMessage(lacking);
