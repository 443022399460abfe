export { JobThread, serveJobs } from './job-thread.ts';
