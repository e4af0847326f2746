/** The Code release that this build works with. */
export const CODE_VERSION = '0.1.25';
export const ENGINE_VERSION = '0.1.0-code.7';
