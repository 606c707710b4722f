/*
 * Turns supplier records into rows for display and narrows them by name or by whether they have an
 * email. Missing contact details become a placeholder text at the first step, and the later email
 * checks count that placeholder as no email.
 */
import { holdsSearch } from '#lib/search.ts';
import type { OutletSupplierRow } from '#services/warehouse/suppliers.ts';

const NONE = 'N/A';

export const SUPPLIERS_KPI_CHIPS = [
  { id: 'all', label: 'Suppliers' },
  { id: 'email', label: 'With email' },
  { id: 'no_email', label: 'No email' },
];

export const supplierRowOf = ({ id, vendor_name, contact_name, contact_phone, contact_email }: OutletSupplierRow) => ({
  id,
  name: vendor_name,
  contactName: contact_name || NONE,
  phone: contact_phone || NONE,
  email: contact_email || NONE,
});

export type SupplierRow = ReturnType<typeof supplierRowOf>;

/**
 * Trims first, so an email of mere spaces also counts as missing, though it was not replaced by
 * the placeholder.
 */
export const hasSupplierEmail = (email: string): boolean => !['', NONE].includes(email.trim());

export const supplierRowSubtitle = (row: SupplierRow): string =>
  hasSupplierEmail(row.email) ? row.email : row.contactName;

export const suppliersKpiChipLabel = (label: string, count: number): string => `${label} · ${count}`;

export const filterSuppliersBySearch = (rows: SupplierRow[], query: string) =>
  rows.filter(({ name }) => holdsSearch(query, name));

/**
 * A chip other than the two email ones, such as 'all', returns the rows unfiltered.
 */
export const filterSuppliersByKpi = (rows: SupplierRow[], chip: string) =>
  chip === 'email' || chip === 'no_email'
    ? rows.filter(({ email }) => hasSupplierEmail(email) === (chip === 'email'))
    : rows;
