/*
 * Holds the rules of the store form and the message for each broken one. The form works with typed
 * text and a phone value, while parsing yields a phone in E.164 and coordinates as numbers.
 */
import * as v from 'valibot';
import { normalizePhoneDigits, type PhoneValue, toE164 } from '#lib/phone.ts';
import { parseCoordinateInput } from '#platform/capabilities/location.ts';

/**
 * Stands before the length checks, so spaces cannot fill up a minimum: ' 4   A ' becomes '4 A',
 * three characters, and fails the address's five.
 */
const tidy = v.transform((text: string) => text.trim().replace(/\s+/g, ' '));
/**
 * The dial code is not counted towards the limits of 7 and 15.
 */
const digitCount = (phone: PhoneValue) => normalizePhoneDigits(phone.nationalNumber).length;

/**
 * Blank text is caught first, to get its own message. Text that cannot be read and numbers out of
 * range both fail at v.number, so 'abc' and '91' as a latitude give the same message.
 */
const coordinate = (axis: 'latitude' | 'longitude', outOfRange: string) =>
  v.pipe(
    v.string(),
    v.trim(),
    v.nonEmpty('Location is required'),
    v.transform((text) => parseCoordinateInput(text, axis)),
    v.number(outOfRange),
  );

export const StoreSchema = v.object({
  name: v.pipe(
    v.string(),
    v.trim(),
    v.nonEmpty('Store name is required'),
    v.minLength(3, 'Name must be at least 3 characters'),
    v.maxLength(100, 'Name is too long (max 100 characters)'),
  ),
  phone: v.pipe(
    v.object({ countryCode: v.string(), dialCode: v.string(), nationalNumber: v.string() }),
    v.check((phone) => digitCount(phone) >= 7, 'Store phone number is required (min 7 digits)'),
    v.check((phone) => digitCount(phone) <= 15, 'Phone number is too long (max 15 digits)'),
    v.transform(toE164),
  ),
  code: v.pipe(v.string(), v.nonEmpty('Store code is required')),
  address: v.pipe(
    v.string(),
    tidy,
    v.nonEmpty('Address is required'),
    v.minLength(5, 'Address must be at least 5 characters'),
  ),
  town: v.pipe(
    v.string(),
    tidy,
    v.nonEmpty('Town/Area is required'),
    v.minLength(2, 'Town/Area must be at least 2 characters'),
  ),
  latitude: coordinate('latitude', 'Latitude must be between -90 and 90'),
  longitude: coordinate('longitude', 'Longitude must be between -180 and 180'),
});

export type StoreValues = v.InferInput<typeof StoreSchema>;
