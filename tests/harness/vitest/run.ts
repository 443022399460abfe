// Before any worker starts: from here on no test sees the machine's keys, home folder or own programs.
import { findBrowser } from '../../../packages/runtime/src/browser/find.ts';
import { isolateProcess } from '../environment.ts';

export default function setUp(): () => void {
  try {
    process.env.KQ_CHROMIUM = findBrowser();
  } catch {
    // The tests that need it will say so.
  }
  return isolateProcess();
}
