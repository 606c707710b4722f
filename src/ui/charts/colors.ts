import type { ThemeMode } from '../theme/theme-store.ts';

export function channelsOf(color: string): number[] | undefined {
  const pairs = /^#?([\da-f]{2})([\da-f]{2})([\da-f]{2})$/i.exec(color.trim())?.slice(1);
  return pairs?.map((pair) => Number.parseInt(pair, 16));
}

/** Any colour but one of six hex digits comes back as it is. */
export function withAlpha(color: string, alpha: number): string {
  const channels = channelsOf(color);
  return channels ? `rgba(${channels.join(', ')}, ${alpha})` : color;
}

const tokens = (accent: string, softness: number, ...gradient: [from: string, to: string]) => ({
  accent,
  soft: withAlpha(accent, softness),
  gradient,
});

const DOMAINS = {
  sales: { light: tokens('#7C3AED', 0.12, '#7C3AED', '#4F46E5'), dark: tokens('#A78BFA', 0.18, '#7C3AED', '#4338CA') },
  inventory: {
    light: tokens('#0D9488', 0.12, '#0D9488', '#0891B2'),
    dark: tokens('#2DD4BF', 0.16, '#0F766E', '#0E7490'),
  },
  customers: {
    light: tokens('#D97706', 0.12, '#F59E0B', '#EA580C'),
    dark: tokens('#FBBF24', 0.16, '#B45309', '#C2410C'),
  },
  finance: { light: tokens('#E11D48', 0.1, '#E11D48', '#DB2777'), dark: tokens('#FB7185', 0.16, '#BE123C', '#BE185D') },
  staff: { light: tokens('#2563EB', 0.12, '#2563EB', '#0891B2'), dark: tokens('#60A5FA', 0.16, '#1D4ED8', '#0E7490') },
  fulfilment: {
    light: tokens('#0284C7', 0.12, '#0284C7', '#0369A1'),
    dark: tokens('#38BDF8', 0.16, '#0369A1', '#075985'),
  },
  channel: {
    light: tokens('#059669', 0.12, '#059669', '#0D9488'),
    dark: tokens('#34D399', 0.16, '#047857', '#0F766E'),
  },
};

export type ReportDomain = keyof typeof DOMAINS;

/** The cloud may name a domain that this version does not know. */
export const getDomainTokens = (domain: string, mode: ThemeMode) =>
  DOMAINS[Object.hasOwn(DOMAINS, domain) ? (domain as ReportDomain) : 'sales'][mode];

export const getDomainColor = (domain: string, mode: ThemeMode): string => getDomainTokens(domain, mode).accent;

export const getDomainGradient = (domain: string, mode: ThemeMode) => getDomainTokens(domain, mode).gradient;

const PALETTES = {
  light: ['#7C3AED', '#2563EB', '#0D9488', '#16A34A', '#D97706', '#EA580C', '#E11D48', '#DB2777', '#0891B2', '#65A30D'],
  dark: ['#A78BFA', '#60A5FA', '#2DD4BF', '#4ADE80', '#FBBF24', '#FB923C', '#FB7185', '#F472B6', '#22D3EE', '#A3E635'],
};

export const getChartPalette = (mode: ThemeMode): readonly string[] => PALETTES[mode];

export function chartColorAt(index: number, mode: ThemeMode): string {
  const palette = getChartPalette(mode);
  return palette.at(index % palette.length) as string;
}

const REPORT_ACCENTS: Record<string, Record<ThemeMode, string>> = {
  till_day_close: { light: '#F59E0B', dark: '#FBBF24' },
  product_sales: { light: '#7C3AED', dark: '#A78BFA' },
  sales_history: { light: '#2563EB', dark: '#60A5FA' },
  stock_on_hand: { light: '#0D9488', dark: '#2DD4BF' },
  low_stock: { light: '#EF4444', dark: '#F87171' },
  stock_movements: { light: '#0891B2', dark: '#22D3EE' },
  tax_report: { light: '#E11D48', dark: '#FB7185' },
  fiscal_inbox: { light: '#BE123C', dark: '#FB7185' },
  payment_mix: { light: '#059669', dark: '#34D399' },
  debtors: { light: '#DB2777', dark: '#F472B6' },
  sales_by_cashier: { light: '#4F46E5', dark: '#818CF8' },
  agent_visits: { light: '#2563EB', dark: '#60A5FA' },
  field_agent_run: { light: '#0D9488', dark: '#2DD4BF' },
  agent_no_sale_reasons: { light: '#C2410C', dark: '#FB923C' },
  field_target_attainment: { light: '#7C3AED', dark: '#A78BFA' },
  field_merchandising: { light: '#DB2777', dark: '#F472B6' },
  field_merchandising_gallery: { light: '#BE185D', dark: '#F9A8D4' },
  field_stock_count: { light: '#0F766E', dark: '#2DD4BF' },
  field_visit_collections: { light: '#15803D', dark: '#4ADE80' },
  top_customers: { light: '#D97706', dark: '#FBBF24' },
  category_sales: { light: '#7C3AED', dark: '#A78BFA' },
  sales_by_hour: { light: '#0891B2', dark: '#22D3EE' },
  returns_discounts: { light: '#E11D48', dark: '#FB7185' },
  slow_stock: { light: '#EA580C', dark: '#FB923C' },
  stock_valuation: { light: '#0D9488', dark: '#2DD4BF' },
};

export const getReportAccent = (reportId: string, domain: string, mode: ThemeMode): string =>
  REPORT_ACCENTS[reportId]?.[mode] ?? getDomainColor(domain, mode);
