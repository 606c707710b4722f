// SQLite's declared types in the names that the cloud's database uses.

const ALIASES = new Map(
  Object.entries({
    '': 'text',
    integer: 'int4',
    int: 'int4',
    bigint: 'int8',
    smallint: 'int2',
    tinyint: 'int2',
    real: 'float8',
    double: 'float8',
    'double precision': 'float8',
    float: 'float4',
    decimal: 'numeric',
    'character varying': 'varchar',
    blob: 'bytea',
    boolean: 'bool',
    datetime: 'timestamp',
  }),
);

const TIME_TYPES = ['timestamp', 'timestamptz', 'timestamp with time zone', 'timestamp without time zone', 'date'];
const ARRAY_TYPES = ['_text', 'array', 'ARRAY'];

/**
 * A pair may stand on one side only, since localTypeSatisfies looks it up from both: date has no
 * entry of its own and is found under text.
 */
const COMPATIBLE = new Map(
  Object.entries({
    text: ['uuid', 'varchar', 'char', 'json', 'jsonb', 'numeric', 'citext', ...TIME_TYPES, ...ARRAY_TYPES],
    varchar: ['text', 'uuid', 'char', 'citext'],
    int4: ['int2', 'int8', 'integer', 'bool', 'boolean'],
    int2: ['int4', 'integer', 'bool'],
    int8: ['int4', 'integer'],
    float8: ['float4', 'real', 'double', 'numeric'],
    float4: ['float8', 'real', 'numeric'],
    numeric: ['float8', 'float4', 'text'],
    bool: ['boolean', 'int4', 'int2', 'integer'],
    json: ['jsonb', 'text'],
    jsonb: ['json', 'text'],
    uuid: ['text', 'varchar'],
    timestamp: ['timestamptz', 'text', 'datetime'],
    timestamptz: ['timestamp', 'text', 'datetime'],
  }),
);

/**
 * The length is cut off before the lookup: DECIMAL(10,2) becomes decimal, then numeric. A missing
 * type counts as text, and a name without an alias comes back in lower case.
 */
export function normalizeLocalType(declared: string | null | undefined): string {
  const bare = (declared ?? '')
    .toLowerCase()
    .replace(/\([^)]*\)/g, '')
    .trim();
  return ALIASES.get(bare) ?? bare;
}

const accepts = (type: string, other: string): boolean => COMPATIBLE.get(type)?.includes(other) ?? false;

/**
 * One accepted type is enough, and an empty list accepts everything. Matches don't chain: int8 and
 * int2 both go with int4, but not with each other.
 */
export const localTypeSatisfies = (actual: string, expected: readonly string[]): boolean =>
  expected.length === 0 || expected.some((type) => type === actual || accepts(actual, type) || accepts(type, actual));
