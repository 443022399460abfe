import { tx } from '@lumivane/core/i18n';
import { useState } from 'react';

const PAGE = 150;

/** A search field for a long list of sites, the part of the list that shows, and the button for more of it. */
export function useSiteSearch<Site extends { url: string; title: string }>(sites: Site[], label: string) {
  const [query, setQuery] = useState('');
  const [limit, setLimit] = useState(PAGE);
  const words = query.toLowerCase().split(/\s+/).filter(Boolean);
  const found = sites.filter(({ url, title }) => words.every((word) => `${title} ${url}`.toLowerCase().includes(word)));
  return {
    shown: found.slice(0, limit),
    field: (
      <input
        type="search"
        className="text-input"
        aria-label={label}
        placeholder={label}
        value={query}
        onChange={(event) => {
          setQuery(event.currentTarget.value);
          setLimit(PAGE);
        }}
      />
    ),
    foot:
      found.length > limit ? (
        <button type="button" className="btn s" onClick={() => setLimit(limit * 2)}>
          {tx('显示更多')}
        </button>
      ) : (
        found.length === 0 && sites.length > 0 && <p className="web-note">{tx('没有找到')}</p>
      ),
  };
}
