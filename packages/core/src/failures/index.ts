import { tx } from '../i18n/index.ts';

/** Why something failed, for whoever acts on it. The words beside it are for people, in the language of their writer. */
export type FailureCode = 'no-model' | 'cancelled' | 'stopped' | 'busy' | 'known' | 'unseen' | 'deleted';

export const codedError = (code: FailureCode, message: string): Error => Object.assign(new Error(message), { code });

export const hasCode = (error: unknown, code: FailureCode): boolean =>
  error instanceof Error && 'code' in error && error.code === code;

export const noModel = (): Error => codedError('no-model', tx('还没有可用的模型：请在设置里登录或填写 API key'));

export const noSeeingModel = (): Error =>
  codedError('no-model', tx('还没有可用的识图模型：请在设置里登录或填写 API key'));
