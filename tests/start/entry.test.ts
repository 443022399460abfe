import { readFileSync } from 'node:fs';
import { expect, it } from 'vitest';
import { inProject } from '../harness/project.ts';

const built = (path: string) => readFileSync(inProject('dist/pages', path), 'utf8');

// One import in a `register.ts` is enough to bring a whole feature into every start.
it('loads the shelf at the start, and neither the chat nor a reader', () => {
  const styles = built('index.html')
    .match(/assets\/[^"]+\.css/g)!
    .map(built)
    .join('');
  const parts = ['.shelf', '.ask-card', '.md-pre-copy', '.pdf-view'];
  expect(parts.filter((part) => styles.includes(part))).toEqual(['.shelf']);
});
