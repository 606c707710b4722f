// SQLite names every table and column that a statement really reads, however the statement spells them.
import type { Inspection, InspectionLimits } from './protocol.ts';

const [ALLOW, DENY, READ_AS_NULL] = [0, 1, 2] as const;
const [READ, SELECT, FUNCTION] = [20, 21, 31];

export type Authorizer = (action: number, first: string, second: string) => 0 | 1 | 2;

export function inspect(read: (authorize: Authorizer) => object[], limits: InspectionLimits): Inspection {
  const refused = new Set<string>();
  const authorize: Authorizer = (action, first, second) => {
    if (action !== READ) return action === SELECT || action === FUNCTION ? ALLOW : DENY;
    const table = first.toLowerCase();
    if (limits.tables.includes(table))
      return limits.hiddenColumns.includes(`${table}.${second}`) ? READ_AS_NULL : ALLOW;
    refused.add(table);
    return DENY;
  };
  try {
    return { rows: read(authorize), refusedTables: [] };
  } catch (error) {
    if (refused.size === 0) throw error;
    return { rows: [], refusedTables: [...refused] };
  }
}
