import { readFileSync } from 'node:fs';
import { relative } from 'node:path';
import { BaseSequencer, type TestSpecification } from 'vitest/node';

/** Milliseconds that a file may take, by what stands in it: starts of programs count most, then tests. */
function guess(file: string): number {
  const text = readFileSync(file, 'utf8');
  const count = (pattern: RegExp) => text.match(pattern)?.length ?? 0;
  // A test that asks for more time than others needs it.
  const patience = [...text.matchAll(/\btimeout: ([\d_]+)/g)].map(([, time = '']) => Number(time.replaceAll('_', '')));
  return (
    4000 * count(/\b(?:start[A-Z]\w*|restart|newWindow)\(/g) +
    2000 * count(/^\s*(?:it|test)\b/gm) +
    Math.max(0, ...patience) / 4
  );
}

/** The longest files first, so that none is left alone at the end; a fresh clone has no times yet, and guesses them. */
export class LongestFirst extends BaseSequencer {
  override async sort(specs: TestSpecification[]): Promise<TestSpecification[]> {
    const times = new Map(specs.map((spec) => [spec, this.timeOf(spec)]));
    const order = ({ project }: TestSpecification) => project.config.sequence.groupOrder;
    const timeOf = (spec: TestSpecification) => times.get(spec) ?? 0;
    return specs.toSorted((a, b) => order(a) - order(b) || timeOf(b) - timeOf(a));
  }

  private timeOf({ project, moduleId }: TestSpecification): number {
    const key = `${project.name}:${relative(this.ctx.config.root, moduleId)}`;
    return this.ctx.cache.getFileTestResults(key)?.duration ?? guess(moduleId);
  }
}
