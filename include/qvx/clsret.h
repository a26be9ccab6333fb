#ifndef QVX_CLSRET_H
#define QVX_CLSRET_H

/// Results of the network-information functions. clsret_translate (qvx/clsc_trace.h) gives their names.
enum clsret {
  clsretSuccess = 0,
  clsretFail = 1,
  clsretNotSupported = 2,
  clsretMoreData = 3,  ///< the buffer is too small
  clsretOutofMemory = 4,
  clsretInvalidArgument = 5,
  clsretInvalidContext = 6,
  clsretResolveFail = 7,  ///< there is no such name, or it has no address
  clsretAgain = 8,
  clsretSystem = 9,
  clsretUnknown = 0x7FFFFFFF
};

#endif
