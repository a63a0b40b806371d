/** Event of the window: a picture was shown without some of its media. */
export const MEDIA_LACKING_EVENT = 'quorvel:media-lacking'
