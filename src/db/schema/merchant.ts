import { cents, flag, index, integer, key, oneOf, table, text, time, versioned } from './declare.ts';

/**
 * A business that the user works for. Written by downloads and from answers that carry a business. Not in the
 * outbox; sent down.
 */
export const merchants = table({
  id: key,
  name: text.default('Merchant'), // "Merchant" and "My business" are placeholders and never overwrite a name
  slug: text.orNull,
  owner_user_id: text,
  entity_type: oneOf('individual', 'business').default('individual'),
  legal_name: text.orNull,
  tin: text.orNull,
  kyc_status: oneOf('not_started', 'pending', 'approved', 'rejected').default('not_started'),
  kyc_submitted_at: time.orNull,
  status: text.default('active'),
  ...versioned,
});

/** A user's membership of a business; written by the pull. Not in the outbox; sent down. */
export const merchant_members = table({
  id: key,
  merchant_id: text,
  user_id: text,
  role_id: text.orNull, // `role_definitions`
  is_active: flag.default(1), // a row sent as inactive arrives as a delete: set 0 as well as `deleted_at`
  ...versioned,
}).with(index('idx_merchant_members_merchant_user', 'merchant_id, user_id'));

/** A job or micro-role of a business; written by the pull. Not in the outbox; sent down. */
export const role_definitions = table({
  id: key,
  merchant_id: text,
  role_key: text,
  display_name: text.orNull,
  role_kind: oneOf('job', 'micro').default('job'),
  sort_order: integer.default(0),
  is_active: flag.default(1), // as in `merchant_members`
  ...versioned,
});

/**
 * A partner group: an organisation whose people buy on its terms; written by the pull. Not in the outbox; sent
 * down.
 */
export const partners = table({
  id: key,
  merchant_id: text,
  name: text.entered,
  kind: oneOf('university', 'hotel', 'school', 'company', 'shop', 'other').default('other').entered,
  parent_partner_id: text.orNull,
  price_book_id: text.orNull.entered, // null = the parent's book
  minimum_order_cents: cents.default(0).entered, // 0 = the parent's
  notices: text.orNull.entered, // shown at the till; null = the parent's
  notes: text.orNull.entered,
  is_active: flag.default(1).entered,
  ...versioned,
});

/** A customer of a partner group; written by the pull. Not in the outbox; sent down. */
export const partner_members = table({
  id: key,
  merchant_id: text, // counts only at outlets of this business
  partner_id: text,
  customer_id: text.orNull,
  profile_id: text.orNull, // when set, it decides instead of `customer_id`
  ...versioned,
}).with(index('idx_partner_members_customer', 'customer_id'), index('idx_partner_members_profile', 'profile_id'));

/**
 * Whether a partner group counts at an outlet; no row = it does. Written by the pull. Not in the outbox; sent
 * down.
 */
export const partner_outlets = table({
  id: key,
  partner_id: text,
  store_id: text,
  is_active: flag.default(1),
  ...versioned,
}).with(index('idx_partner_outlets_partner_store', 'partner_id, store_id'));

/** Older form of `merchants`. The table must exist; nothing reads or writes it. */
export const businesses = table({
  id: key,
  name: text.orNull,
  ...versioned,
});

/** Older form of `merchant_members`. The table must exist; nothing reads or writes it. */
export const business_members = table({
  id: key,
  business_id: text,
  user_id: text,
  role: text.orNull,
  is_active: flag.default(1),
  ...versioned,
});

/**
 * A picture of the business's media library. The table must exist; devices ask the cloud for the library and
 * neither read nor write it here.
 */
export const business_media_assets = table({
  id: key, // `media_asset_id` of `product_images`
  business_id: text,
  name: text.orNull,
  slug: text.orNull,
  image_path: text.orNull,
  imagekit_file_id: text.orNull,
  image_url: text.orNull,
  thumbnail_url: text.orNull,
  status: oneOf('active', 'archived').default('active'),
  ...versioned,
});
