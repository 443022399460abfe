import type { Reporter, TestCase } from 'vitest/node';

/** What keeps a test that did not fail from being good news, if anything. */
function doubtAbout(test: TestCase): string | undefined {
  const result = test.result();
  const name = `${test.module.relativeModuleId} > ${test.fullName}`;
  if (result.state === 'skipped' && result.note) return `SKIPPED  ${name}: ${result.note}`;
  if (result.state !== 'passed' || !test.diagnostic()?.retryCount) return;
  const { message = '', stack = '' } = result.errors?.[0] ?? {};
  const [reason = ''] = message.split('\n');
  // That of a test which ran out of time doesn't say so.
  return [`PASSED ONLY AT ITS SECOND TRY  ${name}`, ...(stack.includes(reason) ? [] : [reason]), stack].join('\n');
}

/** Ends a run with the tests that needed a second try, and those that were skipped for a reason. */
export const doubtsReporter: Reporter = {
  onTestRunEnd(modules) {
    for (const test of modules.flatMap((module) => [...module.children.allTests()])) {
      const doubt = doubtAbout(test);
      if (doubt) console.log(`${doubt}\n`);
    }
  },
};
