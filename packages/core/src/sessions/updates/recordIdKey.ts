/** In the `_meta` of an update that is shown again: the record of the transcript that it comes from. */
export const RECORD_ID_META_KEY = 'tarn.session.recordId';
