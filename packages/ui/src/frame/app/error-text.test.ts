import { setLang } from '@lumivane/core/i18n';
import { expect, it, onTestFinished } from 'vitest';
import { cleanErrorText } from './error-text.ts';

it('says in words why a server was not reached', () => {
  onTestFinished(() => setLang('zh'));
  expect(cleanErrorText('连不上网盘：ECONNREFUSED')).toContain('：ECONNREFUSED（对方拒绝了连接');
  setLang('en');
  expect(cleanErrorText('Can’t reach it: EAI_AGAIN')).toContain(': EAI_AGAIN (there is no network');
});
