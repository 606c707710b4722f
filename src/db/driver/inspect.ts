// For statements that people type: they see only what they may.
import { ALLOW, type Authorizer, DENY, FUNCTION, READ, READ_AS_NULL, SELECT } from './authorizer.ts';
import type { Inspection, InspectionLimits } from './protocol.ts';

export function inspect(read: (authorize: Authorizer) => object[], limits: InspectionLimits): Inspection {
  const refused = new Set<string>();
  const authorize: Authorizer = (action, first, second) => {
    if (action !== READ) return action === SELECT || action === FUNCTION ? ALLOW : DENY;
    // Only the table is lowercased, so `limits.tables` must hold lower-case names, while a hidden
    // column has to match `second` letter for letter.
    const table = first.toLowerCase();
    if (limits.tables.includes(table))
      return limits.hiddenColumns.includes(`${table}.${second}`) ? READ_AS_NULL : ALLOW;
    refused.add(table);
    return DENY;
  };
  try {
    return { rows: read(authorize), refusedTables: [] };
  } catch (error) {
    // Once a table was refused, the error gives way to the tables' names; with none refused, it
    // goes on to the caller.
    if (refused.size === 0) throw error;
    return { rows: [], refusedTables: [...refused] };
  }
}
