export { normalizeCloneUrl, parseGithubRepo } from './clone-address.ts';
