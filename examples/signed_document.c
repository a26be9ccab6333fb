// Signs XML documents with a key that lies in the node's registry, and checks them.
//
//   openssl req -x509 -newkey rsa:2048 -nodes -subj /CN=me -keyout key.pem -outform DER -out certificate.der
//   openssl pkcs8 -topk8 -nocrypt -in key.pem -outform DER -out key.der
//   signed_document keep key.der certificate.der
//   signed_document sign < document.xml > signed.xml
//   signed_document verify < signed.xml

#include <stdio.h>
#include <stdlib.h>
#include <string.h>

#include "qvx/clsw.h"
#include "qvx/clsxdsig.h"
#include "qvx/clsxutil_text.h"

static const char kWallet[] = "signed_document";

static char error[512];

static int fail(const char* what, const char* why) {
  fprintf(stderr, "%s: %s\n", what, why);
  return 1;
}

/// At most a megabyte. The caller releases it with free().
static char* read_all(FILE* file, uint32_t* length) {
  const size_t most = 1 << 20;
  char* const bytes = file ? malloc(most) : NULL;
  *length = bytes ? (uint32_t)fread(bytes, 1, most, file) : 0;
  return bytes;
}

/// Puts a key and its certificate into the wallet, and the wallet back into the registry.
static int keep(clswctx* context, qvx_wallet* wallet, const char* key_name, const char* certificate_name) {
  FILE* const key_file = fopen(key_name, "rb");
  FILE* const certificate_file = fopen(certificate_name, "rb");
  uint32_t key_length, certificate_length;
  char* const key = read_all(key_file, &key_length);
  char* const certificate = read_all(certificate_file, &certificate_length);
  const uint64_t result = qvx_wallet_put_key(wallet, key, key_length, certificate, certificate_length);
  if (key) explicit_bzero(key, key_length);
  free(key);
  free(certificate);
  if (key_file) fclose(key_file);
  if (certificate_file) fclose(certificate_file);
  if (result != CLSXERR_OK) return fail(key_name, clsxutil_getErrStr(result));
  if (clsw_SaveWallet(context, kWallet, NULL, wallet, error, sizeof error, 0) != CLSW_OK)
    return fail(kWallet, error);
  return 0;
}

/// Adds a signature to the document and prints it.
static uint64_t sign(clsxdsigctx* context, const clsxsecCK* key, qvx_xml_node* document) {
  const clscb* const callbacks = clskgcbGetDefaultCallbacks();
  qvx_xml_node* signature;
  clsxdsig_UtilUnsign(NULL, document);
  uint64_t result = clsxdsig_AddEnvlpdRSASha1Templ(NULL, callbacks, document, NULL, 0);
  if (result != CLSXERR_OK) return result;
  clsxdsig_UtilGet1stSignature(NULL, document, &signature, NULL);
  result = clsxdsig_CKSign(context, key, signature);
  if (result != CLSXERR_OK) return result;
  char* text;
  result = clsxutil_XML2TextAlloc(callbacks, NULL, document, 0, 0, &text, NULL);
  if (result != CLSXERR_OK) return result;
  puts(text);
  clsxutil_Free(callbacks, text);
  return CLSXERR_OK;
}

static uint64_t verify(clsxdsigctx* context, const clsxsecCK* key, qvx_xml_node* document) {
  qvx_xml_node* signature;
  uint32_t found = CLSXDSIG_UNDEFINED;
  clsxdsig_UtilGet1stSignature(NULL, document, &signature, NULL);
  if (!signature) return CLSXERR_FAIL;
  const uint64_t result = clsxdsig_CKVerify(context, key, signature, &found);
  if (result != CLSXERR_OK) return result;
  if (found != CLSXDSIG_VALID) return CLSXERR_SEC_BSAFE_DATA;
  puts("valid");
  return CLSXERR_OK;
}

static int work_on_document(qvx_wallet* wallet, int signs) {
  const clscb* const callbacks = clskgcbGetDefaultCallbacks();
  const clsxsecCK key = {.kind = CLSXSEC_OWN_WALLET, .data = wallet};
  clsxdsigctx* context;
  qvx_xml_node* document;
  uint32_t length;
  char* const text = read_all(stdin, &length);
  uint64_t result =
      clsxutil_XmlLoadDom(callbacks, NULL, 0, NULL, NULL, NULL, text, length, 0, NULL, &document);
  free(text);
  if (result != CLSXERR_OK) return fail("document", clsxutil_getErrStr(result));
  result = clsxdsig_Init(callbacks, 0, 0, 0, NULL, NULL, &context);
  if (result == CLSXERR_OK) {
    result = signs ? sign(context, &key, document) : verify(context, &key, document);
    clsxdsig_Term(&context);
  }
  qvx_xml_release(document);
  return result == CLSXERR_OK ? 0 : fail("signature", clsxutil_getErrStr(result));
}

int main(int count, char** arguments) {
  const int keeps = count == 4 && strcmp(arguments[1], "keep") == 0;
  const int signs = count == 2 && strcmp(arguments[1], "sign") == 0;
  const int verifies = count == 2 && strcmp(arguments[1], "verify") == 0;
  if (!keeps && !signs && !verifies) return fail(arguments[0], "keep KEY CERTIFICATE | sign | verify");

  clswctx* context;
  if (clsw_Initialize(&context, NULL, error, sizeof error, CLSW_LOCAL | CLSW_OWN_SECURITY) != CLSW_OK)
    return fail("registry", error);
  qvx_wallet* wallet;
  const uint32_t opened =
      clsw_OpenWallet(context, kWallet, NULL, NULL, &wallet, error, sizeof error, keeps ? CLSW_CREATE : 0);
  int result = 1;
  if (opened == CLSW_OK || opened == CLSW_EXISTS) {
    result = keeps ? keep(context, wallet, arguments[2], arguments[3]) : work_on_document(wallet, signs);
    qvx_wallet_close(wallet);
  } else {
    fail(kWallet, error);
  }
  clsw_Terminate(context, 0);
  return result;
}
