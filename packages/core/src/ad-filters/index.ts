export { type AndroidFilters, compileFilters } from './compile.ts';
export { parseCosmeticFilter } from './cosmetic-filter.ts';
export { parseNetworkFilter, patternToRegex } from './network-filter.ts';
export { LOGIN_EXCEPTIONS } from './sign-in.ts';
export { type WebKitRule, webkitRule } from './webkit.ts';
