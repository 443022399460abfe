/*
 * Tries the path predicates on names that they must accept and names that they must reject, then
 * on patterns set by the user.
 */
import { expect, it, onTestFinished } from 'vitest';
import { globMatchesSecret, isSecretDirSelf, isSecretPath, setExtraProtected } from './secret-files.ts';

// Each row holds a predicate, the names it accepts and those it rejects, parted by blanks.
// `filter` keeps the order, so one missed or surplus name breaks the equality.
it.each([
  [
    isSecretPath,
    '.ENV a/.env.local keys\\server.PEM x.key.bak id_rsa.pub deploy_ed25519 .aws/config /h/.claude/.credentials.json /h/.codex/auth.json .config/gh a.tfstate.backup api_token.txt my-secrets.prod.json secrets.yml p-adminsdk-1.json',
    '.env.example locales/auth.json .aws/.env.example .aws environment.h mytoken.txt token.ts tokenizer.json keyboard.ts pem.md .config/other credentials.ts src/kubeconfig.go design-tokens.json',
  ],
  [isSecretDirSelf, '~/.ssh /u/.gnupg/ .config/gcloud', '.config docs/ssh gcloud'],
  [
    globMatchesSecret,
    '.e* a/*.pem id_* .[e]nv .[!x]nv',
    `* *.* src/*.cpp dist/* .en[ [z-a]x* ${'*'.repeat(30)}DONE${'*'.repeat(30)}`,
  ],
])('%o', (test, yes, no) => expect(`${yes} ${no}`.split(' ').filter(test).join(' ')).toBe(yes));

it('protects what the user has added', () => {
  setExtraProtected(['*.sql\r', '', 'private/', '日记 (?).md']);
  // The patterns outlive the call that sets them, so they are cleared even when the expectation
  // fails.
  onTestFinished(() => setExtraProtected([]));
  const paths = ['a/Dump.SQL', 'private/a', '日记 (1).md', 'private', 'mysql', '日记 1.md'];
  expect(paths.filter(isSecretPath)).toEqual(paths.slice(0, 3));
});
