/*
 * Reads and changes a merchant's business profile, its KYC state and its documents through
 * `apiClient`. Types in snake case mirror what the cloud sends, and the camel case
 * `BusinessIdentity` is what a form edits. `extractBusinessProfileState` turns a merchant into
 * form values, and `saveBusinessIdentity` takes two such identities, sends their difference and
 * hands back fresh form values from the answer.
 */
import type { WordOf } from '#db/schema/index.ts';
import { editSince } from '#lib/values.ts';
import { apiClient } from '../api-client.ts';
import { type ApiRequestOptions, apiPath } from '../api-request.ts';

export type KycStatus = WordOf<'merchants', 'kyc_status'>;
export type BusinessEntityType = WordOf<'merchants', 'entity_type'>;

export interface Merchant {
  id: string;
  name: string;
  slug?: string;
  owner_user_id?: string;
  entity_type?: BusinessEntityType | null;
  legal_name?: string | null;
  tin?: string | null;
  kyc_status?: KycStatus | null;
  kyc_submitted_at?: string | null;
  status?: string;
  version?: number;
  created_at?: string;
  updated_at?: string;
}

/**
 * A merchant as listed for the signed-in user, with that user's own standing in it.
 * `member_role_key` may be null, so check `is_owner` as well.
 */
interface MyMerchant extends Merchant {
  is_owner: boolean;
  member_role_key: string | null;
}

export interface BusinessDocument {
  /** Absent until the cloud has registered it. */
  id?: string;
  doc_type: string;
  status?: string | null;
  original_filename: string | null;
  mime_type: string | null;
}

interface BusinessDetail {
  merchant: Merchant;
  documents?: BusinessDocument[];
}

interface KycSummary {
  kyc_status: KycStatus;
  blocks_payouts: boolean;
  documents?: BusinessDocument[];
}

export const listMyMerchants = (options?: ApiRequestOptions) =>
  apiClient.get<MyMerchant[]>('/merchants/mine', undefined, options);

export const getBusinessDetail = (merchantId: string) =>
  apiClient.get<BusinessDetail>(apiPath`/merchants/${merchantId}`);

export const getBusinessKycSummary = (merchantId: string, options?: ApiRequestOptions) =>
  apiClient.get<KycSummary>(apiPath`/merchants/${merchantId}/kyc`, undefined, options);

export const updateBusinessProfile = (
  merchantId: string,
  changes: Partial<Pick<Merchant, 'name' | 'entity_type' | 'legal_name' | 'tin'>> & { loaded?: object },
) => apiClient.patch<Merchant>(apiPath`/merchants/${merchantId}`, changes);

export interface BusinessIdentity {
  entityType: BusinessEntityType;
  legalName: string;
  tin: string;
}

/**
 * Trims what was typed and turns a blank into null: " 12 " is sent as "12" and "  " as null.
 * `extractBusinessProfileState` shows null as "", so a field that was empty and stays empty is the
 * same on both sides of the comparison.
 */
const identityColumns = ({ entityType, legalName, tin }: BusinessIdentity) => ({
  entity_type: entityType,
  legal_name: legalName.trim() || null,
  tin: tin.trim() || null,
});

/** Sends what was changed since `loaded`; the rest stays as a colleague may have saved it meanwhile. */
export async function saveBusinessIdentity(merchantId: string, loaded: BusinessIdentity, draft: BusinessIdentity) {
  // Both sides pass through the same conversion, so a space added at the end of a name is no
  // change. `legal_name` is taken out here and put back only for a business.
  const { legal_name, ...changes } = editSince(identityColumns(loaded), identityColumns(draft));
  // A person has no field for it on the form.
  const ofBusiness = draft.entityType === 'business' ? { legal_name } : {};
  // Only the merchant is passed on, so `documents` is an empty list in this result, whatever is
  // registered.
  return extractBusinessProfileState({
    merchant: await updateBusinessProfile(merchantId, { ...changes, ...ofBusiness }),
  });
}

export const registerBusinessDocument = (
  merchantId: string,
  upload: { doc_type: string; file_key: string; original_filename: string; mime_type: string | null },
) => apiClient.post<{ document: BusinessDocument }>(apiPath`/merchants/${merchantId}/documents`, upload);

/**
 * Answers with the KYC summary, as removing a document can bear on the status and on payouts.
 */
export const deleteBusinessDocument = (merchantId: string, documentId: string) =>
  apiClient.delete<KycSummary>(apiPath`/merchants/${merchantId}/documents/${documentId}`);

export const getBusinessDocumentUrl = (merchantId: string, documentId: string) =>
  apiClient.get<{ url: string }>(apiPath`/merchants/${merchantId}/documents/${documentId}/url`);

/** What the verification form starts from. */
export function extractBusinessProfileState({ merchant, documents }: BusinessDetail) {
  // Whatever is not 'business', null included, starts the form as 'individual'.
  return {
    businessName: merchant.name,
    entityType: (merchant.entity_type === 'business' ? 'business' : 'individual') as BusinessEntityType,
    legalName: merchant.legal_name ?? '',
    tin: merchant.tin ?? '',
    kycStatus: merchant.kyc_status ?? 'not_started',
    documents: documents ?? [],
  };
}
