/*
 * Checks the surroundings of the tests themselves: `homedir()` follows the environment while
 * `userInfo()` asks the system, so a redirected home shows as a difference.
 */
import { readdirSync } from 'node:fs';
import { homedir, userInfo } from 'node:os';
import { expect, it } from 'vitest';

it('runs tests with an empty home folder and without the variables of the shell that started them', () => {
  expect(homedir()).not.toBe(userInfo().homedir);
  expect(readdirSync(homedir())).toEqual([]);
  expect(Object.keys(process.env).filter((name) => /^(?:npm_|USER$|SHELL$)|_KEY$|_TOKEN$/.test(name))).toEqual([]);
});
