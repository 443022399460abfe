import type { Events, Requests } from '../channels/index.ts';
import type { MadeMembers } from './made.ts';

/** Where a page runs: on the phone, or in a window of one of the three systems. */
export type Place = 'phone' | 'darwin' | 'win32' | 'linux';

type RequestChannel = keyof Requests & string;
type EventChannel = keyof Events & string;

/** A member that sends its arguments to a channel and gives the reply. */
export interface RequestMember<C extends string = RequestChannel> {
  kind: 'request';
  channel: C;
  /** How many arguments pass at most; all when absent. */
  takes?: number;
}

/** A request whose arguments travel as one record with these fields. */
export interface RecordMember<F extends readonly string[] = readonly string[]> {
  kind: 'record';
  channel: RequestChannel;
  fields: F;
}

/** A member that subscribes a handler to a channel. */
export interface EventMember<C extends string = EventChannel> {
  kind: 'event';
  channel: C;
  /** Request that tells the main process of the new subscriber. */
  announce?: RequestChannel;
}

/** A member that subscribes a record of handlers, each to its channel. */
export interface EventsMember<H extends Record<string, string> = Record<string, EventChannel>> {
  kind: 'events';
  channels: H;
}

/** A member that the bridge computes itself, over these request channels. */
export interface MadeMember<N extends string = keyof MadeMembers> {
  kind: 'made';
  name: N;
  channels: readonly RequestChannel[];
}

/** A member or group that exists only in some places. */
export interface OnlyMember<M = unknown> {
  kind: 'only';
  places: readonly Place[];
  member: M;
}

export type Member = RequestMember | RecordMember | EventMember | EventsMember | MadeMember;
export interface Group {
  [member: string]: Member | OnlyMember<Member | Group> | Group;
}

export const request = <C extends string>(channel: C): RequestMember<C> => ({ kind: 'request', channel });

/** Members that are requests on the channel of their own name behind the prefix. */
export function requests<P extends string, M extends string>(prefix: P, ...members: M[]) {
  const entries = members.map((member) => [member, request(`${prefix}:${member}`)]);
  return Object.fromEntries(entries) as { [K in M]: RequestMember<`${P}:${K}`> };
}

/** The pair by which a switch is read (without an argument) and set on one channel. */
export const toggle = <C extends string>(channel: C) => ({
  get: { kind: 'request', channel, takes: 0 } as RequestMember<C>,
  set: { kind: 'request', channel, takes: 1 } as RequestMember<C>,
});

export const record = <const F extends readonly string[]>(channel: RequestChannel, ...fields: F): RecordMember<F> => ({
  kind: 'record',
  channel,
  fields,
});

export const event = <C extends string>(channel: C, announce?: RequestChannel): EventMember<C> => ({
  kind: 'event',
  channel,
  ...(announce && { announce }),
});

export const events = <const H extends Record<string, string>>(channels: H): EventsMember<H> => ({
  kind: 'events',
  channels,
});

export const made = <N extends keyof MadeMembers>(name: N, ...channels: RequestChannel[]): MadeMember<N> => ({
  kind: 'made',
  name,
  channels,
});

export const only = <M>(places: readonly Place[], member: M): OnlyMember<M> => ({ kind: 'only', places, member });

type Unsubscribe = () => void;

export type Call<C extends RequestChannel> = (
  ...args: Parameters<Requests[C]>
) => Promise<Awaited<ReturnType<Requests[C]>>>;

type Handler<C> = C extends EventChannel ? (...args: Events[C]) => void : never;

type Described<M> =
  M extends RequestMember<infer C extends RequestChannel>
    ? Call<C>
    : M extends RecordMember<infer F>
      ? (...values: { [I in keyof F]: unknown }) => Promise<unknown>
      : M extends EventMember<infer C>
        ? (handler: Handler<C>) => Unsubscribe
        : M extends EventsMember<infer H>
          ? (handlers: { [K in keyof H]?: Handler<H[K]> }) => Unsubscribe
          : M extends MadeMember<infer N extends keyof MadeMembers>
            ? MadeMembers[N]
            : DescribedGroup<M>;

type DescribedGroup<G> = { [K in keyof G as G[K] extends OnlyMember ? never : K]: Described<G[K]> } & {
  [K in keyof G as G[K] extends OnlyMember ? K : never]?: G[K] extends OnlyMember<infer M> ? Described<M> : never;
};

/** What a page gets for a described group. */
export type Built<G> = DescribedGroup<G>;
