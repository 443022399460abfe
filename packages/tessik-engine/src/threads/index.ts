export { inThread } from './in-thread.ts';
export { JobThread, serveJobs } from './job-thread.ts';
export { RankedJobs } from './ranked-jobs.ts';
