export interface PageOptions {
  search?: string | null;
  limit?: number;
  offset?: number;
}

export const pageQuery = ({ search, limit, offset }: PageOptions) => ({ search: search?.trim(), limit, offset });
