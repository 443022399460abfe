/** Arguments and result are not fixed yet. */
export type Loose = (...args: never[]) => unknown;

/**
 * Requests of features that have no channel file of their own yet, with the highest right that a phone needs for them.
 * Until whoever builds one types its channels there, phones are refused.
 */
export const rights = {
  'music:export-reveal': 'never',
  'music:forget': 'never',
  'music:lib-downloads': 'never',
  'music:lib-open-url': 'never',
  'music:lib-pick-folder': 'never',
  'music:lib-preview': 'never',
  'music:lib-reveal': 'never',
  'music:list': 'never',
  'music:loop-preview': 'never',
  'music:mic-ask': 'never',
  'music:mic-settings': 'never',
  'music:mic-status': 'never',
  'music:pick': 'never',
  'music:pick-dir': 'never',
  'music:pick-files': 'never',
  'music:pick-reference': 'never',
  'music:pick-save': 'never',
  'music:reserve': 'never',
  'music:resolve': 'never',
  'music:retry': 'never',
  'music:reveal': 'never',
  'music:status': 'never',
  'music:touch': 'never',
  'music:trash': 'never',
  'remote:chatList': 'view',
  'remote:openChat': 'view',
  'remote:replyKvrChat': 'operate',
  'remote:startKvrChat': 'operate',
  'remote:transferKvrChat': 'operate',
  'remote:undoKvrTransfer': 'operate',
  'remote:updateKvrChat': 'operate',
} as const;

export interface UnbuiltRequests extends Record<keyof typeof rights, Loose> {}

/** Events of the same features. */
export interface UnbuiltEvents {
  'music:state': [status: unknown];
  'tessik:port': [message: { gen?: number }];
  'tessik:state': [status: unknown];
}
