/*
 * Checks how the hub client and the variant planner behave together, without a network. The first
 * tests hand made-up file lists straight to `variants`, `recommend` and `downloadPlan`. The later
 * ones pass `createLocalHub` a stub request that answers by URL, so paging, parallelism and the
 * handling of malformed answers show in what `searchModels` returns or throws.
 */
import { expect, it } from 'vitest';
import { createLocalHub } from './hub.ts';
import { downloadPlan, recommend, variants } from './variants.ts';

const files = (sizes: Record<string, number>) => Object.entries(sizes).map(([path, size]) => ({ path, size }));

/**
 * Sizes are small so that sums can be done by head: the two Q8 shards make 80. Two files share the
 * name `m-Q2_K.gguf`, which forces their variants to carry the folder.
 */
const gguf = files({
  'Q8/m-Q8_0-00001-of-00002.gguf': 50,
  'Q8/m-Q8_0-00002-of-00002.gguf': 30,
  'm-Q4_K_M.gguf': 40,
  'new/m-Q2_K.gguf': 21,
  'old/m-Q2_K.gguf': 20,
  'mmproj-f16.gguf': 5,
  'mmproj-f32.gguf': 9,
});

it('joins shards, tells files of one name apart, and plans the largest projector with them', () => {
  expect(variants(gguf, 'gguf').map(({ name, size }) => `${name} ${size}`)).toEqual([
    'old/m-Q2_K 20',
    'new/m-Q2_K 21',
    'm-Q4_K_M 40',
    'm-Q8_0 80',
  ]);
  expect(downloadPlan('a/m', gguf, 'gguf', 'new/m-Q2_K').files).toEqual([
    { path: 'new/m-Q2_K.gguf', size: 21, local: 'm-Q2_K.gguf' },
    { path: 'mmproj-f32.gguf', size: 9, local: 'mmproj-f32.gguf' },
  ]);
  expect(() => downloadPlan('a/m', gguf, 'gguf')).toThrow('先选一个版本');
  // Good fits end at 160, 24 and 4: under 160 the Q4_K_M wins over the larger Q8, under 24 there
  // is no four-bit file so the largest wins, and under 4 nothing fits and the smallest is given.
  expect([200, 30, 5].map((limit) => recommend(variants(gguf, 'gguf'), limit)?.size)).toEqual([40, 21, 20]);
});

it('takes each MLX folder with weights as a variant with a target of its own', () => {
  const mlx = files({
    '.gitattributes': 1,
    'config.json': 1,
    'w.safetensors': 8,
    '4 bit/config.json': 1,
    '4 bit/w.safetensors': 4,
    'docs/config.json': 1,
  });
  const planned = variants(mlx, 'mlx').map(({ name }) => {
    const plan = downloadPlan('a/m', mlx, 'mlx', name);
    return [name, plan.target, ...plan.files.map(({ local }) => local)].join(' ');
  });
  // The subfolder sums to 5 and the top level to 10, `.gitattributes` included, hence the order;
  // the plan then leaves that file out. `docs` has a config but no weights, so it is no variant.
  expect(planned).toEqual(['4 bit a/m-4-bit config.json w.safetensors', '默认 a/m config.json w.safetensors']);
});

// The first two consist of permitted characters and fail only for a segment made of dots.
it.each(['../..', 'a/..', 'a', 'a/b/c', 'a/b?x'])('refuses the repository %s', (id) => {
  expect(() => downloadPlan(id, gguf, 'gguf', 'm-Q4_K_M')).toThrow('模型名不对');
});

it('searches three terms for uncensored models, and reads their paged file lists eight at a time', async () => {
  // All three searches get this same list, so the result also shows that duplicates go. The two
  // entries with 99 likes would lead if the name or task filter let them through.
  const listed = [
    ...Array.from({ length: 40 }, (_, n) => ({ id: `a/m${n}-abliterated`, likes: n })),
    { id: 'a/plain', likes: 99 },
    { id: 'a/draws-uncensored', likes: 99, pipeline_tag: 'text-to-image' },
  ];
  const terms: (string | undefined)[] = [];
  const open = { now: 0, most: 0 };
  // The next link names another host than the client's address, and each URL is checked to begin
  // with the mirror's.
  const hub = createLocalHub('https://mirror', async (url) => {
    const isFirstPage = url.endsWith('recursive=true');
    const page = isFirstPage ? gguf.slice(0, 1) : gguf.slice(1);
    expect(url).toMatch(/^https:\/\/mirror\/api\//);
    if (!url.includes('/tree/')) terms.push(/search=(\w+)/.exec(url)?.[1]);
    open.most = Math.max(open.most, ++open.now);
    // Gives way while the request still counts as open, so that other workers can start theirs and
    // `most` sees the overlap.
    await Promise.resolve();
    open.now--;
    return {
      status: 200,
      headers: { get: () => (isFirstPage ? '<https://hub/api/models/a/m/tree/main?cursor=2>; rel="next"' : null) },
      json: async () => (url.includes('/tree/') ? page.map((file) => ({ ...file, type: 'file' })) : listed),
    };
  });
  const found = await hub.searchModels(
    { format: 'gguf', sort: 'likes', uncensored: true },
    { gpuLimit: 200, local: new Set(['a/m39-abliterated']) },
  );
  expect(terms).toEqual(['uncensored', 'abliterated', 'heretic']);
  expect(found.map(({ likes }) => likes)).toEqual(Array.from({ length: 30 }, (_, n) => 39 - n));
  // Four variants come out only if both pages were read, as the first holds a single Q8 shard.
  expect(found[0]).toMatchObject({ size: 40, variant: 'm-Q4_K_M', variants: 4, fit: 'good', local: true });
  expect(open.most).toBe(8);
});

function searchIn(listing: unknown, tree: unknown, link: string | null = null) {
  const hub = createLocalHub('https://hub', async (url) => ({
    status: 200,
    headers: { get: () => link },
    // A listing given as text is parsed here, so `<html>` makes `json()` reject as a web page
    // would.
    json: async () => (url.includes('/tree/') ? tree : typeof listing === 'string' ? JSON.parse(listing) : listing),
  }));
  return hub.searchModels({ format: 'gguf' }, { gpuLimit: 200, local: new Set() });
}

it('leaves out what is no repository, and finds the others', async () => {
  // `likes: {}` turns into NaN and then 0, and an empty file list still leaves the entry in the
  // results.
  const found = await searchIn([null, { id: 7 }, { id: '../..' }, { id: 'a/b c' }, { id: 'a/m', likes: {} }], []);
  expect(found).toMatchObject([{ id: 'a/m', likes: 0 }]);
});

it.each([
  ['a web page', '<html>', [], null],
  ['no list', { error: 'x' }, [], null],
  ['a size below zero', [{ id: 'a/m' }], [{ type: 'file', path: 'm.gguf', size: -1 }], null],
  ['pages without end', [{ id: 'a/m' }], [], '<https://hub/api/models/a/m/tree/main>; rel="next"'],
])('says so when the hub answers with %s', async (_, listing, tree, link) => {
  await expect(searchIn(listing, tree, link)).rejects.toThrow('看不懂');
});
