/** Arguments and result are not fixed yet. */
export type Loose = (...args: never[]) => unknown;

/**
 * Requests of features that have no channel file of their own yet, with the highest right that a phone needs for them.
 * Until whoever builds one types its channels there, phones are refused.
 */
export const rights = {
  'remote:chatList': 'view',
  'remote:openChat': 'view',
  'remote:replyKvrChat': 'operate',
  'remote:startKvrChat': 'operate',
  'remote:transferKvrChat': 'operate',
  'remote:undoKvrTransfer': 'operate',
  'remote:updateKvrChat': 'operate',
} as const;

export interface UnbuiltRequests extends Record<keyof typeof rights, Loose> {}
