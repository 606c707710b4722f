import type { Cloud } from '../core/cloud.ts';

// e.g. table = 'cloud_state'
// e.g. columns = ['id', 'value']

/** Keeps all that the cloud holds now. What it answers puts that back, as somebody would after a broken disk. */
export function backUp({ db, log }: Cloud): () => void {
  const tables = db.column<string>("SELECT name FROM sqlite_master WHERE type = 'table'");
  const kept = tables.map((table) => ({ table, rows: db.all<Record<string, string>>(`SELECT * FROM ${table}`) }));
  return () => {
    db.transaction(() => {
      for (const { table, rows } of kept) {
        db.run(`DELETE FROM ${table}`);
        const [first] = rows;
        if (!first) continue;
        const columns = Object.keys(first);
        const sql = `INSERT INTO ${table} (${columns}) VALUES (${columns.map(() => '?')})`;
        for (const row of rows) db.run(sql, ...Object.values(row));
      }
    });
    log.beginAnew();
  };
}
