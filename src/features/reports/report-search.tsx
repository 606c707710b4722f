/*
 * Keeps the search text and chosen area of a report list, and draws the area chips that switch
 * between them. The hook hands out two tests: matches looks at the words alone, while fits also
 * asks for the chosen area. The chips count with matches, so choosing one area does not bring the
 * others down to zero.
 */
import { useState } from 'react';
import { useSteadyOrder } from '#features/shared/use-steady-order.ts';
import { reportSearchHaystack } from '#services/reports/search-aliases.ts';
import { FilterChip, HorizontalCarouselScrollView } from '#ui/index.ts';
import { domainLabel } from './hub/hub-entries.ts';

type Report = Parameters<typeof reportSearchHaystack>[0] & { domain: string };

/** Finds reports by words in any order, and by their area. */
export function useReportSearch() {
  const [search, setSearch] = useState('');
  const [domain, setDomain] = useState<string | null>(null);
  // Empty text splits into one empty word, which every haystack includes, so a blank search
  // matches all reports.
  const words = search.toLowerCase().split(/\s+/);
  const matches = (report: Report) => words.every((word) => reportSearchHaystack(report).includes(word));
  return {
    search,
    setSearch,
    domain,
    setDomain,
    matches,
    fits: (report: Report) => matches(report) && (!domain || report.domain === domain),
    clear(): void {
      setSearch('');
      setDomain(null);
    },
  };
}

interface ReportAreasProps {
  reports: readonly Report[];
  search: Pick<ReturnType<typeof useReportSearch>, 'domain' | 'setDomain' | 'matches'>;
}

export function ReportAreas({ reports, search: { domain, setDomain, matches } }: ReportAreasProps) {
  // The Set leaves one entry for each area: sales, stock, sales becomes sales, stock.
  const areas = useSteadyOrder([...new Set(reports.map((report) => report.domain))].map((id) => ({ id })));
  return (
    <HorizontalCarouselScrollView role="group" aria-label="Report areas">
      {[null, ...areas.map(({ id }) => id)].map((id) => (
        <FilterChip
          key={id}
          label={id ? domainLabel(id) : 'All'}
          count={reports.filter((report) => matches(report) && (!id || report.domain === id)).length}
          selected={id === domain}
          onPress={() => setDomain(id)}
        />
      ))}
    </HorizontalCarouselScrollView>
  );
}
