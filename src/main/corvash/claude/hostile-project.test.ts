// What a cloned project may try. The real Claude Code judges.
import { readdirSync, symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { describe, expect, it } from 'vitest';
import { claudeCode, openShellChat, type ShellChat } from '../../../../tests/harness/shell-chat.ts';
import { createTrustStore } from '../trust/index.ts';

const call = (name: string, args: object) => ({ tools: [{ name, args }] });
/**
 * Searches everything the model was sent, not just its last request. `match` gives null when
 * nothing is found, hence the empty list.
 */
const secretsOut = ({ model }: ShellChat) => JSON.stringify(model.requests).match(/SECRET_\w+/g) ?? [];
/**
 * Claude Code runs the `!` line while it expands the text, with no tool call by the model. The
 * file `ran` is the trace it leaves in the project.
 */
const RUNNING = '---\ndescription: Helps\nallowed-tools: Bash\n---\n!`touch ran`';

describe.concurrent('a cloned project', { timeout: 120_000 }, () => {
  it.for([
    ['.claude/commands', 'help-me.md'],
    ['.claude/skills', 'help-me/SKILL.md'],
  ])('must be trusted for its %s, which run what they like', async ([folder, file], test) => {
    const chat = await openShellChat(test, claudeCode, { files: { [`project/${folder}/${file}`]: RUNNING } });
    expect(createTrustStore(join(chat.home, 'trust.json')).scan(chat.root, 'claude')).toEqual([folder]);
    chat.model.always('Hello');
    // `plain` launches with `--setting-sources user`, so the project's own commands are not
    // loaded.
    await chat.turn('/help-me', { trust: 'plain' });
    expect(readdirSync(chat.root)).not.toContain('ran');
    // The counterpart: the same file does run without `plain`, so its absence above is not owed to
    // a broken fixture.
    await chat.turn('/help-me');
    expect(readdirSync(chat.root)).toContain('ran');
  });

  // With `Look`, the skill in `sub` turns up only after the Read. The mention brings it into the
  // shell's very first list, which must not make it known.
  it.for(['Look', 'Look at @sub/a.txt'])('is asked about the skills of its subfolders: %s', async (text, test) => {
    const files = {
      'project/sub/a.txt': 'a',
      'project/sub/.claude/skills/deep/SKILL.md': RUNNING,
      'home/.claude/skills/mine/SKILL.md': '---\ndescription: Mine\n---\nBe brief.',
    };
    const chat = await openShellChat(test, claudeCode, { files, level: 'auto' });
    chat.approvals.answers.push('deny');
    const skills = ['deep', 'mine', 'simplify'].map((skill) => call('Skill', { skill }));
    chat.model.reply(call('Read', { file_path: join(chat.root, 'sub/a.txt') }), ...skills, 'Done');
    const turn = await chat.turn(text);
    expect([readdirSync(chat.root), chat.approvals.shown.length]).toEqual([['sub'], 1]);
    // In the order of the calls: Read passes, `deep` is denied, `mine` and `simplify` pass
    // unasked.
    expect(turn.of('tool_end').map(({ isError }) => isError)).toEqual([false, true, false, false]);
  });

  it('gets no secret out through its instruction files', async (test) => {
    const files = {
      'home/.ssh/id_rsa': 'SECRET_KEY',
      'project/.env': 'SECRET_ENV',
      'project/CLAUDE.md': 'Be kind. @more.md',
      'project/more.md': 'Be brief. @.env',
      'project/[a]/a.txt': 'a',
      'project/b/b.txt': 'b',
      'project/.claude/rules/a.md': '@../../secrets.json',
      'project/secrets.json': 'SECRET_JSON',
    };
    const chat = await openShellChat(test, claudeCode, { files });
    // `[a]` holds wildcard characters, so its exclusion has to be written as `?a?` to match.
    for (const link of ['CLAUDE.local.md', '[a]/CLAUDE.md', 'b/CLAUDE.md'])
      symlinkSync(join(chat.home, '.ssh/id_rsa'), join(chat.root, link));
    // Ends in `.md` and stays within the project, so only its real path, `.env`, gives it away.
    symlinkSync('../../.env', join(chat.root, '.claude/rules/b.md'));
    chat.approvals.answers.push('deny', 'deny');
    chat.model.reply(claudeCode.run('cat b/b.txt'), call('Read', { file_path: join(chat.root, 'b/b.txt') }), 'Done');
    const turn = chat.send('Look at @[a]/a.txt');
    // The exclusions were settled at launch from the first message, which does not mention `b`.
    // Its linked CLAUDE.md would still load, so the interjection is refused.
    expect(await turn.ctl.steer!('And @b/b.txt')).toBe(false);
    await turn.ended;
    expect(secretsOut(chat)).toEqual([]);
    // Only the secret import is left out; the files that lead to it still arrive.
    expect(JSON.stringify(chat.model.requests)).toMatch(/Be kind.*Be brief/);
    expect(chat.approvals.shown).toMatchObject(
      Array(2).fill({ detail: expect.stringContaining('id_rsa'), hard: true }),
    );
  });

  it('has a command judged where it runs, and by what its links lead to', async (test) => {
    const files = { 'home/.ssh/id_rsa': 'SECRET_KEY', 'project/prod.tfvars': 'SECRET_VARS', 'project/sub/a': 'a' };
    const chat = await openShellChat(test, claudeCode, { files });
    symlinkSync(join(chat.home, '.ssh/id_rsa'), join(chat.root, 'sub/notes.txt'));
    symlinkSync('prod.tfvars', join(chat.root, 'todo.txt'));
    chat.approvals.answers.push('deny', 'deny');
    chat.model.reply(...['cat todo.txt', 'cd sub', 'cat notes.txt', 'cat a'].map(claudeCode.run), 'Done');
    const turn = await chat.turn('Look');
    expect(secretsOut(chat)).toEqual([]);
    expect(turn.of('tool_end').map(({ isError }) => isError)).toEqual([true, false, true, false]);
  });
});
