export { JobThread, serveJobs } from './job-thread.ts';
export { RankedJobs } from './ranked-jobs.ts';
