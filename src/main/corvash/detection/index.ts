// Finds the shells that are installed. It knows no shell by its id, and never reads a shell's login.
export { createDetectCache, shouldRecheck } from './cache.ts';
export { type DetectOpts, detectShell, explicitPath } from './detect.ts';
export { loginPath } from './login-path.ts';
export { fallbackDirs, findExe, isExecutable, realPath } from './search.ts';
