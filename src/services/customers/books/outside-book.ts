import { withLocalDb } from '#db/connection.ts';
import { listOf, SQL_LIST } from '#db/json-sql.ts';
import type { LocalDb } from '#db/types.ts';
import { viewerBookSql } from './scope.ts';

/** Which of these customers a Sales Rep neither owns nor covers. The walk-in customer is nobody's, and may be served. */
export async function listOutsideBook(
  customerIds: Iterable<string | null>,
  repId: string,
  db?: LocalDb,
): Promise<Set<string | null>> {
  const book = viewerBookSql({ ownerBook: 'book', viewerUserId: repId });
  const sql = `SELECT c.id FROM customers c WHERE c.id IN ${SQL_LIST} AND c.is_default = 0 AND (${book.sql}) IS NOT TRUE`;
  const rows = await withLocalDb(
    (db) => db.all<{ id: string }>(sql, [listOf(new Set(customerIds)), ...book.params]),
    db,
  );
  return new Set(rows.map(({ id }) => id));
}
