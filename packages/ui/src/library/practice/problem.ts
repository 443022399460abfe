import { hasCode } from '@lumivane/core/failures';
import { cleanErrorText } from '../../frame/app/index.ts';

/** What went wrong, as it is shown. */
export interface Problem {
  text: string;
  lacksModel?: boolean;
}

export const problemOf = (error: unknown): Problem => ({
  text: cleanErrorText(error),
  ...(hasCode(error, 'no-model') && { lacksModel: true }),
});
