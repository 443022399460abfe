import type { DevicePerm } from '../device-rights/index.ts';

/**
 * What a phone needs for a request:
 * - `never` keeps the request on the computer;
 * - a function decides by the arguments, which are of their types by then;
 * - `ignored` answers phones with nothing and leaves the computer as it is, `ignoredBelow` only those that may less.
 */
export type Right<Request extends (...args: never[]) => unknown> =
  | DevicePerm
  | 'never'
  | ((...args: Parameters<Request>) => DevicePerm)
  | (undefined extends ReturnType<Request> ? 'ignored' | { ignoredBelow: DevicePerm } : never);

/** The rights to a feature's requests: each has one, and there are no others. */
export type Rights<Requests extends { [Channel in keyof Requests]: (...args: never[]) => unknown }> = {
  readonly [Channel in keyof Requests]: Right<Requests[Channel]>;
};
