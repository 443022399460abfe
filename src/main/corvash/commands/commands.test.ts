/*
 * Tests the slash-command menu: building it from folders in a sandbox, building it from a Codex
 * answer and expanding typed text with it, and remembering a limited number of menus.
 */
import { symlinkSync } from 'node:fs';
import { expect, it } from 'vitest';
import { createSandbox } from '../../../../tests/harness/index.ts';
import { codexSkillsToCommands, expandSlash, recallCommands, rememberCommands, scanClaudeCommands } from './index.ts';

/**
 * CRLF line ends make each front-matter case a check of Windows text too.
 */
const headed = (...lines: string[]) => ['---', ...lines, '---', 'body'].join('\r\n');

it("lists a project's commands and skills before the user's, and reads nothing but regular files", () => {
  const box = createSandbox();
  box.write({
    'p/.claude/commands/hi.md': headed('description: "fix #1: say hi"', 'argument-hint: [word] [more]'),
    'p/.claude/commands/frontend/test.md': '\n<!-- note -->\n## Run tests\nmore',
    'p/.claude/commands/.hidden.md': 'x',
    'p/.claude/commands/readme.txt': 'x',
    'p/.claude/skills/zed/SKILL.md': headed('name: zed-skill', 'description: >-', '  a', '  b'),
    'p/.claude/skills/hidden/SKILL.md': headed('user-invocable: False'),
    'p/.claude/skills/nofile/other.md': 'x',
    'home/.claude/commands/hi.md': 'the other one',
    'home/.claude/skills/abc/SKILL.md': headed('description:', '  two', '  lines'),
  });
  // Reading this device never reaches an end, so it must be rejected before any read.
  symlinkSync('/dev/zero', box.path('p/.claude/commands/zero.md'));
  // Leads back to the folder it is in; walked again, it would add names such as `again:hi`.
  symlinkSync('.', box.path('p/.claude/commands/again'));
  expect(scanClaudeCommands(box.path('p'), undefined, box.home)).toEqual([
    { name: 'abc', desc: 'two lines', kind: 'skill', src: 'user' },
    { name: 'frontend:test', desc: 'Run tests', kind: 'cmd', src: 'project' },
    { name: 'hi', desc: 'fix #1: say hi', hint: '[word] [more]', kind: 'cmd', src: 'project' },
    { name: 'zed-skill', desc: 'a b', kind: 'skill', src: 'project' },
  ]);
  // The given config folder replaces the one in the home, so `abc` is not listed.
  expect(scanClaudeCommands(box.path('none'), box.path('elsewhere'), box.home)).toEqual([]);
});

it("writes a skill in Codex's form, only at the start of a message", () => {
  // The first `a:b` wins and keeps its scope; the unknown scope `x` leaves `src` out.
  const skills = [{ name: 'u', scope: 'x' }, { name: 'a:b', description: 'd', scope: 'repo' }, { name: 'a:b' }, null];
  const list = codexSkillsToCommands({ data: [{ skills }, { skills: [{ name: 'off', enabled: false }] }, null] });
  expect(list).toEqual([
    { name: 'a:b', desc: 'd', kind: 'skill', src: 'project', invoke: '$a:b' },
    { name: 'u', desc: '', kind: 'skill', invoke: '$u' },
  ]);
  // A disabled skill, a slash in mid-text, a longer word and a file path all stay as typed.
  const unchanged = ['/off x', 'see /u', '/ux', '/u/etc x'];
  expect(['/a:b x', '/u', ...unchanged].map((text) => expandSlash(text, list))).toEqual(['$a:b x', '$u', ...unchanged]);
  expect(codexSkillsToCommands(null)).toEqual([]);
});

it('forgets the menu that was fetched longest ago', () => {
  // Storing `/0` again makes it the newest, so the 65th root, `/64`, pushes out `/1`.
  for (const root of [...Array(64).keys(), 0, 64]) rememberCommands('s', `/${root}`, []);
  expect(['/0', '/1', '/64'].map((root) => recallCommands('s', root))).toEqual([[], undefined, []]);
});
