export { type AndroidFilters, type CompiledFilters, compileFilters } from './compile.ts';
export { type CosmeticFilter, parseCosmeticFilter } from './cosmetic-filter.ts';
export { type NetworkFilter, parseNetworkFilter, patternToRegex } from './network-filter.ts';
export { LOGIN_EXCEPTIONS } from './sign-in.ts';
export { type WebKitAction, type WebKitRule, webkitRule } from './webkit.ts';
